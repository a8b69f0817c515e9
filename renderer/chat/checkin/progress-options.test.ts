/*
 * Checks the pure rules behind the card with records at a fixed time: which options are listed and
 * in what order, which one is kept, what a campaign says of itself, and how the calendar is cut
 * into weeks. Most cases sit exactly on a limit, such as a date equal to now.
 */
import { expect, test } from 'vitest'
import { leadingBlanks, monthDays, weekOfToday } from './calendar'
import { at, DAY, entry, NOW, reward, status } from './checkin.fixture'
import { checkinProgressOptions, keptProgressOption } from './progress-options'
import { campaignStatusText } from './reward-texts'

const unclaimed = { reward: reward('content', 'pending') }
const lost = { progress: { current: 1, complete: false, failed: true } }

test('prizes to confirm come first, then what can still be won, the most urgent ahead', () => {
  const entries = [
    entry({ id: 1, target_days: 9 }),
    entry({ id: 2 }),
    entry({ id: 3, ends_at: at(DAY), target_days: 20 }),
    entry({ id: 4 }, unclaimed),
    entry({ id: 5, claim_ends_at: at(DAY), status: 'ended' }, unclaimed),
    entry({ id: 6, claim_ends_at: at(0) }, unclaimed),
    entry({ id: 7, stock: 4 }),
    entry({ id: 8, enroll_ends_at: at(0) }, { participant: false }),
    entry({ id: 9, starts_at: at(1) }),
    entry({ id: 10, status: 'paused' }),
    entry({ id: 11 }, lost),
  ]
  // Reduces each option to its campaign number, so that the order can be compared at a glance.
  const ids = (can_checkin: boolean) =>
    checkinProgressOptions(status({ can_checkin }), entries).map(({ key }) => Number(key.split(':')[1]))
  // 5 must be claimed within 1 day and 4 within 12. Of the running ones, 3 ends first; 2 and 1 end
  // together, but 2 lacks 1 day and 1 lacks 7. The others are out: 6 is past its claim time, 7 has
  // no stock left, 8 closed to newcomers, 9 hasn't started, 10 is paused and 11 is lost.
  expect(ids(true)).toEqual([5, 4, 3, 2, 1])
  // A user who can't check in may still confirm prizes already won.
  expect(ids(false)).toEqual([5, 4])
})

test.each([
  [7, { title: '累计15天，送2张日卡', current: 7, state: '还差8天' }],
  [30, { title: '累计28天，送3张日卡', current: 28, state: '本月奖励已达标' }],
])('with %i check-ins the month aims at %j', (monthly_count, option) => {
  const monthly_rewards = [
    { days: 28, quantity: 3 },
    { days: 7, quantity: 1 },
    { days: 15, quantity: 2 },
  ]
  // The milestones come unsorted on purpose. 7 check-ins complete the first one, so the aim is 15
  // and 8 are missing. 30 exceed the last one, so its 28 are shown as the limit.
  expect(checkinProgressOptions(status({ monthly_count, monthly_rewards }), [])).toMatchObject([option])
})

test.each([
  [entry({}, { reward: reward('voucher', 'issued') }), '奖励已发放'],
  [entry({}, { reward: reward('manual', 'pending') }), '待主办方发放'],
  [entry({}, unclaimed), '待确认领取'],
  [entry({ claim_ends_at: at(0) }, unclaimed), undefined],
  [entry({ claim_ends_at: null }, unclaimed), undefined],
  [entry({}, { reward: reward('content', 'expired') }), undefined],
  [entry(), undefined],
])('a chosen campaign is kept, case %#', (chosen, state) => {
  expect(keptProgressOption([chosen], 'campaign:1', NOW)?.state).toBe(state)
})

test.each([
  ['已获得，待到账', entry({ status: 'ended' }, { reward: reward('voucher', 'pending') })],
  ['奖品已发放', entry({}, { reward: reward('manual', 'fulfilled') })],
  ['本次连续签到已中断', entry({ status: 'ended' }, lost)],
  ['活动已结束', entry({ status: 'paused', ends_at: at(0) })],
  ['活动已暂停', entry({ status: 'paused', starts_at: at(1) })],
  ['尚未开始', entry({ starts_at: at(1), stock: 4 })],
  ['奖励名额已满', entry({ stock: 4 })],
  ['已累计签到 2 / 3 天', entry({ streak_mode: 'cumulative' })],
  ['签到后自动参与', entry({}, { participant: false })],
  ['仅限新人', entry({}, { eligible: false, reason: '仅限新人' })],
])('a campaign says "%s"', (said, standing) => {
  // Several cases fit more than one text and so fix which goes first: a reward beats the end of
  // the campaign, the end beats a pause, a pause beats a later start, and a later start beats full
  // stock.
  expect(campaignStatusText(standing, NOW)).toBe(said)
})

test.each([
  ['2025-02-07', 6, 28, [1, 7]],
  ['2024-02-29', 4, 29, [29, 29]],
  ['2026-01-30', 4, 31, [29, 31]],
  ['2026-03-08', 0, 31, [8, 14]],
])('the calendar on %s', (today, blanks, length, week) => {
  const month = today.slice(0, 7)
  const strip = weekOfToday(status({ today }))
  expect([leadingBlanks(month), monthDays(status(), month).length]).toEqual([blanks, length])
  // On day 29 the group starts at index 28, so a February of 29 days leaves a strip of one day and
  // January one of three.
  expect([strip[0]!.number, strip.at(-1)!.number]).toEqual(week)
})
