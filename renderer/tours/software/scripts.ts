/*
 * Holds what the pointer does, under the ids of the steps. Each script awaits its taps and moves
 * one after another and passes functions instead of elements, so a target is looked up when its
 * turn comes and may be the result of an earlier tap. The page scripts first tap their link in the
 * navigation, while `social` and `people` work without one.
 */
import type { Ref } from 'vue'
import { dispatchTourEvent } from '../events'
import type { TourScript } from '../pointer/playback'
import type { SceneTargets } from './targets'

type Script = (tour: TourScript) => Promise<unknown>

/**
 * Each key must equal the whole heading of a card, because `withText` compares the full text. The
 * pointer visits them in this order.
 */
const headings = {
  基本信息: '修改资料和查看通行证 ID',
  语音: '设置麦克风和说话方式',
  网络: '调整网络偏好',
  关于: '需要帮助时从这里进入',
}

/** What the pointer does in each step between the first and the last. Scripts write to `heading` where it points. */
export function softwareTourScripts(
  { first, button, withText, option }: SceneTargets,
  heading: Ref<string>,
): Record<string, Script> {
  // Puts the tap on the page's navigation link in front of the script, which then runs on that
  // page.
  const opening =
    (path: string, page: string, script: Script): Script =>
    async (tour) => {
      await tour.tap(() => first(`[data-guide-nav="${path}"]`), `打开${page}`)
      await script(tour)
    }

  // `welcome` and `done` have no entry, and the tour plays an empty script for them.
  return {
    lobby: opening('/lobby', '野球场', async ({ tap, move, wait }) => {
      // The option is found through the control it belongs to, so both taps share this selector.
      const games = '.filters [aria-label="按游戏筛选"]'
      await tap(() => button(games), '选择要玩的游戏')
      await tap(() => option(games, '我的世界'), '我的世界')
      const search = () => first('.filters input[type="search"]') as HTMLInputElement | undefined
      const field = await move(search, '输入房间名或房间号')
      // Each pass replaces the whole text, so the field shows 小 and then 小镇.
      for (const text of ['小', '小镇']) {
        field.value = text
        // Setting `value` from code fires no event, so the page wouldn't notice the text without
        // this one.
        dispatchTourEvent(field, new Event('input', { bubbles: true }))
        await wait(200)
      }
      await move(() => first('.rooms .room'), '查看人数和加入入口')
      await move(() => first('[data-guide-action="create-room"]'), '也可以创建自己的房间')
    }),

    clubs: opening('/clubs', '俱乐部', async ({ tap, move }) => {
      await tap(() => button('.club-rail button:last-child'), '切换俱乐部')
      await move(() => first('.announcement'), '先看看俱乐部公告')
      await move(() => first('.hero-actions'), '房间、频道和会员入口')
    }),

    events: opening('/events', '热门活动', async ({ tap, move }) => {
      // This link leads to the event's own page, where the next three targets are.
      await tap(() => button('.event-detail .actions a'), '查看活动详情')
      await move(() => first('.facts'), '确认活动时间')
      await move(() => first('[aria-labelledby="event-rules"]'), '阅读活动规则')
      await move(() => first('.participation'), '了解报名方式')
    }),

    growth: opening('/growth', '我的成长', async ({ tap, move }) => {
      await move(() => first('.overview'), '积分和联机时长')
      await tap(() => button('.progress-medal'), '选择展示已获得的头衔')
    }),

    leaderboard: opening('/leaderboard', '排行榜', async ({ tap, move }) => {
      await tap(() => button('.period-switch button:last-child'), '切换累计榜')
      // Going back to the month leaves the shared `period` at its first value for the last move.
      await tap(() => button('.period-switch button:first-child'), '切回本月榜')
      await move(() => first('.page .mine'), '在这里查看自己的名次')
    }),

    profile: opening('/profile', '个人中心', async ({ move }) => {
      for (const [text, label] of Object.entries(headings)) {
        // Written before the move, so that the highlights already follow the heading the pointer
        // is heading for.
        heading.value = text
        const title = () => withText('.page-backdrop--profile h2', text)
        // Shows the whole card, not only its heading.
        title()?.closest('.card')?.scrollIntoView({ block: 'nearest', behavior: 'instant' })
        await move(title, label)
      }
    }),

    async social({ tap, move }) {
      await tap(() => button('[aria-label="社交层"] [aria-label="好友"]'), '在好友页管理伙伴')
      await move(() => first('[aria-label="社交层"] [aria-label="添加好友"]'), '使用通行证 ID 添加好友')
      // Opens the chat that holds the stream of the next move.
      await tap(() => button('[aria-label="社交层"] .friend-main'), '和好友开始聊天')
      await move(() => first('[aria-label="社交层"] .chat-panel .stream'), '和好友保持联系')
    },

    async people({ tap, move }) {
      // This tap opens the card that both moves below point into.
      await tap(() => button('.message-avatar[aria-label="查看小橘的资料"]'), '点击头像查看资料')
      await move(() => first('.player-profile-card .totals'), '查看队友的游玩记录')
      await move(() => first('.player-profile-card .friend-action'), '在这里添加好友')
    },
  }
}
