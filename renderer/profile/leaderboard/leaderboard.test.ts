import { beforeEach, expect, test } from 'vitest'
import type { App } from 'vue'
import { held, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { useWorkspace } from '../../core/workspace'
import { control, text } from '../../login/as-user.fixture'
import { press } from '../../membership/shop.fixture'
import LeaderboardView from './LeaderboardView.vue'

const ME = 7
const page = useServedPage([])
const asked: string[] = []

const row = (user_id: number, rank: number, exp: number) => ({
  user_id,
  rank,
  exp,
  minutes: 119,
  nickname: `玩家${user_id}`,
})
const me = row(ME, 2, 600)

function serve(mine: object | null, ...around: object[]) {
  page.answers['GET /leaderboard'] = (_body, query) => {
    asked.push(String(query))
    return { items: [], me: mine, around, total: 9 }
  }
}
beforeEach(() => {
  asked.length = 0
  Object.assign(useWorkspace(), { leaderboardPeriod: 'month', leaderboardClub: 'all' })
})

const directives = { install: (app: App) => app.directive('tooltip', {}).directive('overflow-title', {}) }
const open = () => page.show(LeaderboardView, {}, [directives])
const mine = () => document.querySelector('.mine')!.textContent.replace(/\s+/g, ' ')

test.each([
  ['as much as the next player', [row(8, 1, 600), me], '还差 1 积分就能超过 玩家8'],
  ['61 minutes less', [row(8, 1, 661), me], '还差 2 积分就能超过 玩家8'],
  ['more than all around', [me, row(8, 3, 500)], '已经在最前面了'],
  ['a rank, but no neighbours', [], '已经在最前面了'],
])('with %s', async (_case, around, chase) => {
  serve(me, ...around)
  await open()
  expect(mine()).toContain(chase)
  expect(text().includes('我周围')).toBe(around.length > 1)
})

test('who isn’t on the board is told so, for the month and in all', async () => {
  serve(null)
  await open()
  expect(mine()).toBe('你还没有上本月榜。进入房间满一分钟开始累计积分')
  await press('累计')
  expect(mine()).toBe('你还没有上榜。进入房间满一分钟开始累计积分')
  expect(text()).toContain('这个榜还没有人。第一个上来的就是第一名')
})

test('while the board can’t be read its place says why, and there is nothing to export', async () => {
  page.answers['GET /leaderboard'] = refusal('榜单读取失败')
  await open()
  expect(text()).toContain('榜单读取失败')
  expect(control('导出图片').getAttribute('aria-disabled')).toBe('true')
  serve(null)
  await press('重试')
  expect(text()).not.toContain('榜单读取失败')
  expect(control('导出图片').getAttribute('aria-disabled')).toBe('false')
})

test('a club that the user has left no longer narrows the board', async () => {
  serve(me)
  page.hold({ club_id: 3 })
  useWorkspace().leaderboardClub = 3
  await open()
  page.hold()
  await open()
  expect(asked).toEqual(['period=month&club_id=3', 'period=month'])
})

test('the month’s board keeps its labels while the other one is on its way', async () => {
  serve(me)
  await open()
  const reply = held()
  page.answers['GET /leaderboard'] = reply.answer
  await press('累计')
  expect(text()).toMatch(/加载中….*本月积分.*本月榜/s)
  await reply.give({ items: [], me, around: [], total: 9 })
  expect(text()).toMatch(/总积分.*总榜/s)
  expect(text()).not.toContain('加载中…')
})
