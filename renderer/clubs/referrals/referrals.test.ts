/*
 * Runs the referral components against canned answers and follows a code from the first question
 * to the bound reward, then the invite dialog with its records. `beforeEach` builds a new `status`
 * for every test; tests change it before they mount anything, and the status route reads it at the
 * time of each request. `pass` moves time on, which drives the clock and the repeated question.
 */
import type { ReferralReward, ReferralStatus } from '@vostrala/api/records/rewards'
import { beforeEach, expect, test } from 'vitest'
import { at, DAY, held, pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { field, fill } from '../../login/as-user.fixture'
import { isMembershipArriving } from '../../membership'
import { appRouter, control, press, text } from '../../membership/shop.fixture'
import { referralRemainingText } from './referral-status'
import ReferralCard from './ReferralCard.vue'
import ReferralInviteDialog from './ReferralInviteDialog.vue'
import ReferralNudge from './ReferralNudge.vue'
import ReferralPrompt from './ReferralPrompt.vue'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const NUDGE = '有好友的邀请码吗？'

const page = useServedPage(['club_referrals'])
let status: ReferralStatus
beforeEach(() => {
  status = { can_fill: true, expires_at: at(DAY), server_now: at(0), prompted_at: null, referral: null }
  Object.assign(page.answers, {
    'GET /me/referrals/status': () => status,
    'POST /me/referrals/prompt': () => {
      // Replaces the whole object, so later status requests report that the question was asked.
      status = { ...status, prompted_at: at(0) }
      return { show: true }
    },
    'POST /me/referrals/preview': () => ({
      club: { name: '萤火', avatar_url: '' },
      inviter_name: '小满',
      newcomer_days: 7,
      version: 'v1',
    }),
  })
})

/**
 * The three are mounted side by side without props, because what links them is shared account
 * state such as `referralDialogOpen`.
 */
const showPrompt = () =>
  page.show(
    {
      template: '<Nudge /><Card /><Prompt />',
      components: { Nudge: ReferralNudge, Card: ReferralCard, Prompt: ReferralPrompt },
    },
    {},
    [appRouter()],
  )
// Minutes are rounded up: 90 seconds give 2 minutes, and a day gives 1440, shown as 24 hours and 0
// minutes. A null deadline parses to NaN, which isn't above 0 and so reads as ended.
test.each([
  [at(1.5 * MINUTE), '还可填写 0 小时 2 分钟'],
  [at(DAY), '还可填写 24 小时 0 分钟'],
  [at(0), '邀请码填写期限已结束'],
  [null, '邀请码填写期限已结束'],
])('until %s: %s', (deadline, words) => {
  expect(referralRemainingText(deadline, Date.parse(at(0)))).toBe(words)
})

test('the question waits for an open dialog, is asked until the server has heard it, and ends with the window', async () => {
  // This machine's clock is two hours behind.
  Object.assign(status, { server_now: at(2 * HOUR), expires_at: at(2 * HOUR + MINUTE) })
  const other = document.body.appendChild(document.createElement('dialog'))
  other.open = true
  await showPrompt()
  await pass(3000)
  expect(page.sent('POST /me/referrals/prompt')).toHaveLength(0)
  other.remove()

  const answer = page.answers['POST /me/referrals/prompt']!
  // The first attempt is refused and the next one is heard, which makes the two requests counted
  // below. Ten more seconds must not add a third.
  page.answers['POST /me/referrals/prompt'] = refusal('忙')
  await pass(1500)
  page.answers['POST /me/referrals/prompt'] = answer
  await pass(1500)
  expect(text()).toContain(NUDGE)
  await pass(10_000)
  expect(page.sent('POST /me/referrals/prompt')).toHaveLength(2)
  // By the server's clock the window had one minute left at the start. By the local clock alone it
  // would have 121 minutes, and the question would still be there.
  await pass(MINUTE)
  expect(text()).not.toContain(NUDGE)
})

test('a code whose reward changed since it was checked is checked again', async () => {
  // A response body can be read only once, so this object serves a single request to bind.
  const conflict = Response.json({ error: { code: 'changed', message: '奖励规则有更新' } }, { status: 409 })
  page.answers['POST /me/referrals/bind'] = () => conflict
  await showPrompt()
  await press('填写')
  await fill('好友邀请码', ' ab12cd ')
  await press('校验')
  // The field shows the cleaned code and is locked while a preview of its reward exists.
  expect([field('好友邀请码').value, field('好友邀请码').readOnly]).toEqual(['AB12CD', true])
  await press('确认加入并领取 7 天')
  expect(page.sent('POST /me/referrals/bind')).toEqual([{ code: 'AB12CD', policy_version: 'v1' }])
  expect(text()).toContain('奖励规则有更新')
  // The 409 drops the preview, which unlocks the field, while the server's message stays on
  // screen.
  expect(field('好友邀请码').readOnly).toBe(false)
  control('校验邀请码')
})

/**
 * Without a grant or an end date, as here by default, a reward counts as pending.
 */
const reward = (kind: 'newcomer' | 'inviter', fields: Partial<ReferralReward> = {}): ReferralReward => ({
  kind,
  days: 7,
  blocked_reason: '',
  ...fields,
})

// The last column says whether the club can be visited. A newcomer's reward that is pending or
// blocked prevents that; a binding that rewards only the inviter doesn't.
test.each([
  [
    'granted',
    [reward('newcomer', { grant_id: 1, access_until_after: at(DAY) })],
    '会员有效期至 2026/1/31',
    true,
  ],
  ['pending', [reward('newcomer')], '奖励资格已保留，系统会自动补发。', false],
  ['held back', [reward('newcomer', { blocked_reason: '待实名' })], '待实名', false],
  ['for the inviter alone', [reward('inviter')], '邀请已绑定', true],
])('a bound code whose reward is %s', async (_state, rewards, words, canVisit) => {
  Object.assign(status, {
    can_fill: false,
    referral: { club: { id: 7, name: '萤火' }, inviter: { nickname: '小满' }, rewards },
  })
  await showPrompt()
  expect(text()).toContain('已绑定 小满 的邀请码')
  await press('查看')
  expect(text()).toContain(words)
  expect(text().includes('去俱乐部')).toBe(canVisit)
})

test('the days that a code brings are on their way until the account shows them', async () => {
  const rewards = [reward('newcomer', { grant_id: 1, access_until_after: at(DAY) })]
  const referral = { club: { id: 7, name: '萤火' }, inviter: { nickname: '小满' }, rewards }
  page.answers['POST /me/referrals/bind'] = () => ({ referral })
  await showPrompt()
  await press('填写')
  await fill('好友邀请码', 'AB12CD')
  await press('校验')
  await press('确认加入并领取 7 天')
  expect(text()).toContain('会员时长已到账')
  expect(isMembershipArriving(7)).toBe(true)
  // A membership that reaches exactly the promised end is enough to finish the wait.
  page.hold({ club_id: 7, access_until: at(DAY) })
  expect(isMembershipArriving(7)).toBe(false)
})

test('another club shows its own code, and its records from the first page', async () => {
  const clubs = [1, 2].map((id) => ({ id, name: `${id}号俱乐部` }))
  const asked: string[] = []
  // Keeps the list of clubs loading, to prove that an unfinished list isn't reported as an empty
  // one.
  const listed = held()
  Object.assign(page.answers, {
    'GET /clubs': listed.answer,
    'POST /clubs/1/referral-code': () => ({
      code: 'ONE',
      enabled: false,
      club: clubs[0],
      newcomer_days: 7,
      inviter_days: 3,
    }),
    'GET /me/referrals': (_body, query) => {
      asked.push(`${query.get('club_id')}/${query.get('page')}`)
      // The total of 11 must span more than one page, or the test couldn't go to the next.
      const item = { id: 1, new_user: { nickname: '阿橘' }, bound_at: at(0), rewards: [reward('newcomer')] }
      return { items: [item], total: 11 }
    },
  } satisfies typeof page.answers)
  await page.show(ReferralInviteDialog)
  expect(text()).not.toContain('暂无可选俱乐部')
  await listed.give({ items: clubs, total: 2 })
  // The code of this club isn't enabled, so copying the message does nothing. Only the bare code,
  // 'ONE', reaches the clipboard.
  await press('复制邀请文案')
  await press('复制邀请码')
  expect(page.app.copyText.mock.calls).toEqual([['ONE']])
  await press('邀请记录')
  await press('下一页')
  document.querySelector<HTMLElement>('[role=combobox]')!.click()
  await pass()
  ;[...document.querySelectorAll<HTMLElement>('[role=option]')]
    .at(-1)!
    .dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  await pass()
  // There is no '2/2': the page returns to 1 in the same step as the club changes, before the new
  // request is made.
  expect(asked).toEqual(['1/1', '1/2', '2/1'])
})
