/*
 * Mounts the check-in components against a served page and checks what they show and what they
 * request. `serve` sets the answers for status and campaigns, and a test may call it again halfway
 * to change what the next request gets. Time passes only as far as `pass` moves it, so alarms can
 * be checked to the millisecond. `asked` counts status requests and `sends` lists the posted
 * messages. The conversation is set anew before each test, with the user as its served member.
 */
import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import type { CheckinCampaignEntry } from '@vostrala/api/records/clubs'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { useChat } from '../store'
import {
  at,
  control,
  DAY,
  entry,
  held,
  NOW,
  pass,
  press,
  recorded,
  refusal,
  reward,
  status,
  text,
  useServedPage,
} from './checkin.fixture'
import CheckinContentReward from './CheckinContentReward.vue'
import CheckinMessage from './CheckinMessage.vue'
import CheckinResultMessage from './CheckinResultMessage.vue'
import ClubCheckinPanel from './ClubCheckinPanel.vue'

const page = useServedPage(['club_checkins'])
const HOUR = 3_600_000
const message = { id: 1, seq: 1, conversation_id: 3, kind: 'checkin_entry', payload: {} } as ChatMessage
const conversation = { id: 3, kind: 'club_service', club_id: 1, service_member_user_id: 7, last_seq: 1 }

const asked = () => page.sent('GET /clubs/1/checkin').length
const sends = () => page.sent('POST /conversations/3/messages')

/**
 * The served time is noon plus the time passed since the test began. It is measured with
 * `performance.now()`, so tests can set the system clock wrong without moving the server's clock.
 */
function serve(fields: Parameters<typeof status>[0], ...items: CheckinCampaignEntry[]) {
  page.answers['GET /clubs/1/checkin'] = () =>
    status({ server_time: at(performance.now() - began), ...fields })
  page.answers['GET /clubs/1/campaigns'] = () => ({ items, total: items.length, page_size: 100 })
}

let began: number
beforeEach(() => {
  began = performance.now()
  useChat().conversations = [conversation as Conversation]
  serve({})
})

describe('the card', () => {
  const open = (active = true) => page.show(CheckinMessage, { message, active })

  test('sends one check-in for the day it shows, and after a failure the same one again', async () => {
    page.answers['POST /conversations/3/messages'] = refusal('稍后再来')
    await open()
    const button = control('立即签到')
    button.click()
    // The second click comes before any reply and must not send anything.
    button.click()
    await pass()
    expect(text()).toContain('稍后再来')
    await press('重试签到')
    // Two requests in all, the second equal to the first: the retry repeats the failed message
    // instead of making a new one.
    expect(sends()).toEqual([sends()[0], sends()[0]])
    expect(sends()[0]).toMatchObject({ kind: 'checkin', payload: { expected_day: '2026-01-30' } })
  })

  test('tells of a failed load once, and shows that its retry runs', async () => {
    page.answers['GET /clubs/1/checkin'] = page.answers['GET /clubs/1/campaigns'] = refusal('读不到')
    await open()
    // Both requests fail with the same text, but it may appear only once.
    expect(text().match(/读不到/g)).toHaveLength(1)
    const late = held()
    serve({})
    // This answer stays open until `give`, so the busy state of the button can be seen in between.
    page.answers['GET /clubs/1/checkin'] = late.answer
    await press('重试')
    await pass(500)
    expect(control('重试').getAttribute('aria-busy')).toBe('true')
    await late.give(status())
    expect(control('立即签到').disabled).toBe(false)
  })

  test('keeps the campaign that the check-in has won on screen', async () => {
    // The monthly reward gives the card another option to fall back to. Without the pinned key it
    // would replace the campaign that has just been won.
    const monthly_rewards = [{ days: 7, quantity: 1 }]
    serve({ monthly_rewards }, entry())
    page.answers['POST /conversations/3/messages'] = (sent) => ({ ...message, ...sent, id: 2, seq: 2 })
    await open()
    // Progress still says 2 of 3 here, yet the card must show 3 / 3, because a campaign with a
    // reward counts as full.
    serve({ monthly_rewards, checked_today: true }, entry({}, { reward: reward('voucher', 'issued') }))
    await press('立即签到')
    expect(text()).toMatch(/今天也打卡成功啦.*披风.*3 \/ 3 天.*奖励已发放/)
    expect(control('今日已签到').disabled).toBe(true)
  })

  test("turns to the next day just after China's midnight by the server's clock", async () => {
    // The user's clock is three days slow. Midnight must still come 12 hours after the served
    // noon.
    vi.setSystemTime(NOW - 3 * DAY)
    await open()
    serve({ today: '2026-01-31' })
    // The alarm rings 50 ms after midnight, so 49 ms after it there has been only the first
    // request.
    await pass(12 * HOUR + 49)
    expect(asked()).toBe(1)
    await pass(1)
    expect(text()).toContain('2026-01-31')
  })

  test('notices the end of the membership, however far away and whatever the own clock says', async () => {
    vi.setSystemTime(NOW + 90 * DAY)
    // 30 days are 2,592,000,000 ms, more than the 2,147,483,647 ms that a single browser timer can
    // wait. A plain `setTimeout` would ring far too early.
    page.hold({ club_id: 1, access_until: at(30 * DAY) })
    await page.show(ClubCheckinPanel, { clubId: 1, inDialog: true })
    await pass(30 * DAY - 1)
    expect([text().includes('仅限本俱乐部有效会员签到'), asked()]).toEqual([false, 1])
    await pass(1)
    // The end of the membership changes the text by itself and asks for the status once more.
    expect([text().includes('仅限本俱乐部有效会员签到'), asked()]).toEqual([true, 2])
  })

  test("of many days share one request on focus, and ask nothing once they're gone", async () => {
    const cards = [await open(), await open(), await open()]
    window.dispatchEvent(new Event('focus'))
    await pass(1000)
    // One request for the first load and one for the focus, although three cards took part in
    // both.
    expect(asked()).toBe(2)
    for (const card of cards) card.unmount()
    window.dispatchEvent(new Event('focus'))
    // A day reaches past midnight, so an alarm left behind by an unmounted card would show up as a
    // third request.
    await pass(DAY)
    expect(asked()).toBe(2)
  })

  test('asks nothing for staff, or in a panel that is not active', async () => {
    await open(false)
    // The conversation now serves member 8 instead of the user, so `owner` is false and the card
    // must neither ask nor offer a button.
    useChat().conversations = [{ ...conversation, service_member_user_id: 8 } as Conversation]
    await open()
    expect([asked(), document.querySelector('button')]).toEqual([0, null])
    expect(text()).toContain('玩家签到入口')
  })

  test("sends today's check-in again from the details, for a campaign that opened since", async () => {
    // Today is already checked in, so only the repeated check-in from the details can send a
    // message.
    serve({ checked_today: true }, entry())
    await open()
    await press('签到详情')
    await press('更新活动进度')
    expect(sends()).toHaveLength(1)
    await press('关闭签到详情')
    expect(document.activeElement).toBe(control('签到详情'))
  })
})

test('the receipt names each reward and where it is', async () => {
  // The list may hold null. The receipt must pass over it and still name the two rewards after it.
  const rewards = [
    null,
    { id: 1, quantity: 2, kind: 'voucher', state: 'pending' },
    { id: 2, quantity: 1, kind: 'content', name: '披风', state: 'issued' },
  ]
  await page.show(CheckinResultMessage, { message: { ...message, payload: { recorded: true, rewards } } })
  expect(text()).toMatch(/签到成功！.*2 张日卡 · 待到账，奖励会保留.*1 份披风 · 已发放/)
})

test("the panel tells this month's milestones, and retries held rewards", async () => {
  const held10 = { ...reward('voucher', 'pending'), quantity: 1, campaign_title: '', milestone_days: 10 }
  // With 12 check-ins the milestones of 7 and 10 days are reached and the one of 15 stands at 12.
  // The reward for 10 days is still held.
  const fields = { monthly_count: 12, monthly_rewards: [7, 10, 15].map((days) => ({ days, quantity: 1 })) }
  const lastMonth = { ...held10, id: 6, state: 'issued', month: '2025-12-01', milestone_days: 7 } as const
  serve({ ...fields, rewards: [{ ...held10, month: '2026-01-01' }, lastMonth] })
  page.answers['POST /clubs/1/checkin/claim'] = refusal('还不行')
  await page.show(ClubCheckinPanel, { clubId: 1 })
  expect(text()).toMatch(/7 \/ 7 天.*已达标，待到账.*12 \/ 15 天/)
  await press('重试领取')
  expect(text()).toContain('还不行')

  page.answers['POST /clubs/1/checkin/claim'] = () => ({})
  // The held reward is gone from the status, so after the second try the earlier error and the
  // hint about held rewards must both disappear.
  serve(fields)
  await press('重试领取')
  expect(text()).toContain('已重试领取')
  expect(text()).not.toMatch(/还不行|有奖励待到账/)
})

test('a page of campaigns that fails leaves the way back', async () => {
  const campaigns = 'GET /clubs/1/campaigns'
  // 11 campaigns at 10 a page make two pages, so there is a next page to fail.
  const first = () => ({ items: [entry()], total: 11, page_size: 10 })
  page.answers[campaigns] = first
  await page.show(ClubCheckinPanel, { clubId: 1 })
  page.answers[campaigns] = refusal('翻不动')
  await press('下一页活动')
  // The pager needs the total of the first page here, since the failed page brings none.
  expect(text()).toMatch(/翻不动.*第 2 页/)
  await press('上一页活动')
  expect(text()).toMatch(/三连.*第 1 页/)
})

describe('a content reward', () => {
  const detail = 'GET /clubs/1/checkin/rewards/5'
  const claim = 'POST /clubs/1/checkin/rewards/5/claim'
  // One hour after the served noon is 13:00 in China, the time that the confirmation text names.
  const pending = { reward_name: '披风', state: 'pending', claim_ends_at: at(HOUR) }
  const issued = { ...pending, state: 'issued', content: '口令 SECRET https://a.cn/x' }
  const messages = [{ ...message, id: 2, seq: 2, kind: 'checkin_claim', created_at: at(0) }]
  const open = (props = {}) => page.show(CheckinContentReward, { clubId: 1, rewardId: 5, ...props })

  test('is confirmed, then read, followed and copied through the shell, and never recorded', async () => {
    page.answers[detail] = () => ({ reward: pending })
    page.answers[claim] = () => ({ reward: issued, messages })
    await open()
    expect(text()).toContain('请于2026/01/30 13:00前确认领取')
    await press('确认领取')
    expect(useChat().messages.get(3)).toMatchObject(messages)
    expect(recorded()).not.toMatch(/SECRET|a\.cn/)
    document.querySelector('a')!.click()
    await press('复制内容')
    // The link must go through `openExternal`, once and with its exact address.
    expect(page.app.openExternal.mock.calls).toEqual([['https://a.cn/x']])
    expect(page.app.copyText.mock.calls).toEqual([[issued.content]])
    expect(text()).toContain('已复制')
  })

  test('whose claim has worked although its reply failed shows the prize, and no error', async () => {
    page.answers[detail] = () => ({ reward: pending })
    await open()
    // The claim's reply fails, but the reload that follows finds the reward issued. The prize must
    // then replace the error.
    Object.assign(page.answers, { [claim]: refusal('没回音'), [detail]: () => ({ reward: issued }) })
    await press('确认领取')
    expect(text()).toContain('SECRET')
    expect(text()).not.toContain('没回音')
  })

  test('runs out by itself', async () => {
    page.answers[detail] = () => ({ reward: pending })
    await open()
    page.answers[detail] = () => ({ reward: { ...pending, state: 'expired' } })
    // The claim ends after one hour, and the reload is set 50 ms later.
    await pass(HOUR + 50)
    expect(control('领取已过期').disabled).toBe(true)
  })

  test('is not shown to anybody else, even from the cache', async () => {
    page.answers[detail] = () => ({ reward: issued })
    ;(await open()).unmount()
    await open({ owner: false, phase: 'issued', rewardName: '奖品' })
    expect(text()).toBe('奖品已发放')
  })

  test("doesn't take the answer for the reward before it", async () => {
    const [rewardId, late] = [ref(5), held()]
    Object.assign(page.answers, { [detail]: () => ({ reward: pending }), [claim]: late.answer })
    await page.show(CheckinContentReward, () => ({ clubId: 1, rewardId: rewardId.value }))
    await press('确认领取')
    // The reward changes while the claim for reward 5 is still open. Its late answer must neither
    // show that prize under reward 6 nor leave the button busy.
    rewardId.value = 6
    await pass()
    await late.give({ reward: issued, messages })
    expect(text()).not.toMatch(/SECRET|领取中/)
  })
})
