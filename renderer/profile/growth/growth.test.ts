/*
 * Mounts the growth page over answers set in `page.answers` and checks the text it shows and the
 * requests it sends. The growth and medal answers read `games`, `medals` and `worn` when a request
 * comes in, so a test sets these before `open`. `beforeEach` rebuilds all three, which lets a test
 * replace or extend them freely. Tests that need a slow or failing server swap single answers,
 * some of them after the page has loaded.
 */
import type { Medal } from '@vostrala/api/records/growth'
import { beforeEach, expect, test } from 'vitest'
import { held, never, pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { text } from '../../login/as-user.fixture'
import { press } from '../../membership/shop.fixture'
import GrowthView from './GrowthView.vue'

const page = useServedPage([])

let medals: Partial<Medal>[]
let games: { game: string; exp: number }[]
let worn: { game: string; medal_id: number; slot: number }[]

const title = (id: number, game: string, exp_required: number, owned: boolean) =>
  ({ id, kind: 'exp', game, name: `${game}${exp_required}`, exp_required, sort_order: 0, owned }) as const
/**
 * With an empty `game` the honour belongs to no game, and `groupOf` adds it to every group. With a
 * name it creates a group for that game, even if the game was never played.
 */
const honor = (id: number, game = '') =>
  ({ id, kind: 'honor', game, name: `荣誉${id}`, description: '', owned: true }) as const

beforeEach(() => {
  games = [{ game: '乙', exp: 125 }]
  // Four honours are owned, one more than `MAX_HONORS`, so that a test can ask for one too many.
  medals = [title(1, '乙', 60, true), ...[11, 12, 13, 14].map((id) => honor(id))]
  // Slot 0 holds the experience title, and honours start at slot 1. Medal 12 is worn in another
  // game, so it must not turn up in a request for 乙.
  worn = [
    { game: '乙', medal_id: 1, slot: 0 },
    { game: '乙', medal_id: 11, slot: 1 },
    { game: '别处', medal_id: 12, slot: 1 },
  ]
  Object.assign(page.answers, {
    'GET /me/growth': () => ({
      totals: { exp: 125, minutes: 125, rooms_played: 2 },
      games: games.map((played) => ({ ...played, minutes: played.exp, rooms_played: 2 })),
      medals: [],
      medal_displays: worn,
      monthly: { exp_per_minute: 1, per_game: [{ game: '乙', used_minutes: 3000 }] },
    }),
    'GET /medals': () => ({ items: medals }),
    'GET /me/exp-ledger': () => ({ items: [] }),
    'POST /people/lookup': () => ({ items: [] }),
  })
})

const open = () => page.show(GrowthView, {}, [{ install: (app) => app.directive('tooltip', {}) }])
/**
 * The game's name is percent-encoded, as it stands in the request's path.
 */
const wearing = `PUT /me/medal-displays/${encodeURIComponent('乙')}`

test('every game’s ladder stands at the highest title owned, and games that are played come first', async () => {
  games = [
    { game: '乙', exp: 125 },
    { game: '甲', exp: 600 },
  ]
  // 丙 sorts before both played games in Chinese order, so its place behind them shows that played
  // games go first. 停运 has an honour but no ladder.
  medals = [
    honor(9, '停运'),
    title(5, '丙', 60, false),
    title(3, '乙', 186, false),
    title(2, '乙', 60, true),
    title(1, '甲', 60, true),
  ]
  await open()
  const cards = [...document.querySelectorAll('.title-card')].map((card) => ({
    game: card.querySelector('h3')!.textContent,
    progress: card.querySelector('[role=progressbar]')?.getAttribute('aria-valuetext'),
    remaining: card.querySelector('.remaining')?.textContent.trim().replace(/\s+/g, ' '),
  }))
  // 乙 lacks 186 - 125 = 61 experience. That is 61 / 60, rounded up to 2 points, and 61 minutes.
  // The points reached and required are rounded down instead, to 2 and 3, so "2 / 3" stands beside
  // 2 missing points.
  expect(cards).toEqual([
    { game: '甲', progress: '甲60，10 积分，已达到最高级头衔', remaining: '已达到最高级头衔' },
    {
      game: '乙',
      progress: '乙60，2 积分，下一级 乙186',
      remaining: '2 / 3 积分 · 还需 2 积分 · 约 1 小时 1 分',
    },
    { game: '丙', progress: '起点，0 积分，下一级 丙60', remaining: '0 / 1 积分 · 还需 1 积分 · 约 1 小时' },
    { game: '停运', progress: undefined, remaining: undefined },
  ])
  const bars = [...document.querySelectorAll('.title-progress [role=progressbar]')]
  // 甲 has no next title, which counts as 100. For 乙 it is (125 - 60) / (186 - 60) = 51.6 percent,
  // shown as 52. The card of 停运 has no bar.
  expect(bars.map((bar) => bar.getAttribute('aria-valuenow'))).toEqual(['100', '52', '0'])
})

test('a server that leaves out the monthly cap means 100 points', async () => {
  await open()
  // The answer has no `cap_minutes`, so 6000 minutes apply. At 1 experience per minute and 60 per
  // point, that makes 100 points, and the 3000 minutes used fill half of the bar.
  expect(text()).toContain('每月最多从在线时长获得 100 积分')
  const bar = document.querySelector('[aria-label="乙本月在线积分"]')
  expect(bar?.getAttribute('aria-valuenow')).toBe('50')
})

test('a change sends all that is worn in the game, and the next one waits for the reload', async () => {
  const reload = held()
  await open()
  page.answers[wearing] = () => ({ items: [] })
  page.answers['GET /me/growth'] = reload.answer
  await press('乙60，点击取消展示')
  await press('荣誉13，点击展示')
  // Honour 13 is missing, because its press came while the reload was still held. Honour 11 is
  // sent although nobody touched it, since a request replaces all titles of the game.
  expect(page.sent(wearing)).toEqual([{ normal_medal_id: null, honor_medal_ids: [11] }])

  // The reload fails permanently. The next change must still include the previous one.
  page.answers['GET /me/growth'] = refusal('忙')
  await reload.give(Response.json({}, { status: 400 }))
  await press('荣誉13，点击展示')
  // The null comes from the cache that `wear` has updated. Had the cache kept the first answer,
  // title 1 would be sent and put on again.
  expect(page.sent(wearing)[1]).toEqual({ normal_medal_id: null, honor_medal_ids: [11, 13] })
})

test('an honour stands on every game’s card, and only the one that was pressed is at work', async () => {
  // A game with 0 experience still counts as played. It has no ladder, but the honours without a
  // game are enough to give it a card.
  games.push({ game: '丙', exp: 0 })
  page.answers[wearing] = never
  await open()
  await press('荣誉13，点击展示')
  expect(document.querySelectorAll('.title-card')).toHaveLength(2)
  // `busyMedal` holds just the medal's id, which is the same on both cards. The view must
  // therefore also tell which card was pressed.
  expect(document.querySelectorAll('.title-card [aria-busy]')).toHaveLength(1)
})

test('a fourth honour is refused beside the content, until that is closed or the next change', async () => {
  worn = [11, 12, 13].map((medal_id, index) => ({ game: '乙', medal_id, slot: index + 1 }))
  await open()
  await press('荣誉14，点击展示')
  const alert = () => document.querySelector('[role=alert]')?.textContent.trim()
  // `toggled` throws before the request is made, so the refusal appears and nothing is sent.
  expect([alert(), page.sent(wearing)]).toEqual(['每款游戏最多展示 3 个荣誉头衔', []])
  expect(text()).toContain('总积分')
  await press('关闭提示')
  expect(alert()).toBeUndefined()

  await press('荣誉14，点击展示')
  // The request stays open, which shows that the old refusal goes when the next change starts and
  // not when it succeeds.
  page.answers[wearing] = never
  await press('荣誉12，点击取消展示')
  await pass()
  expect([alert(), page.sent(wearing)]).toEqual([
    undefined,
    [{ normal_medal_id: null, honor_medal_ids: [11, 13] }],
  ])
})

test('what failed to load is missing until it is tried again, beside all that has come', async () => {
  page.answers['GET /me/exp-ledger'] = refusal('记录读取失败')
  await open()
  expect(text()).toContain('记录读取失败')
  expect(text()).toContain('当前头衔')
  // `ledger` is null after a failure, so the section is left out instead of claiming that there
  // are no records.
  expect(text()).not.toContain('积分记录')
  page.answers['GET /me/exp-ledger'] = () => ({ items: [] })
  await press('重试')
  expect(text()).not.toContain('记录读取失败')
  expect(text()).toContain('还没有积分变动记录')
})
