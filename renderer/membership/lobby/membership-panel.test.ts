import { expect, test, vi } from 'vitest'
import { h } from 'vue'
import { featureFlags, refreshResources } from '../../core/data'
import { expectMembership } from '../expected-membership'
import { takeSnapshot } from '../membership-snapshot'
import {
  at,
  clubList,
  control,
  DAY,
  lostReply,
  never,
  offer,
  order,
  pass,
  press,
  refusal,
  text,
  useShop,
} from '../shop.fixture'
import { useSandlotAccess, type SandlotAccess } from './sandlot-access'
import SandlotMembershipPanel from './SandlotMembershipPanel.vue'

const shop = useShop()
const member = (club_id: number, days: number, banned_at: string | null = null) => ({
  club_id,
  access_until: at(days * DAY),
  banned_at,
  subscribed: false,
})

async function open() {
  const on = { onActivated: vi.fn(), onBusy: vi.fn() }
  let access!: SandlotAccess
  const panel = await shop.show({
    setup() {
      access = useSandlotAccess()
      return () => h(SandlotMembershipPanel, { access, ...on })
    },
  })
  return { access, panel, ...on }
}

test.each([
  ['the only club', 1, [], false, 1],
  ['nobody among several', 3, [], false, null],
  ['a running membership, subscribed or not', 3, [member(2, 1)], true, null],
  ['a ban', 2, [member(1, 9, at(0))], false, 2],
  ['a club that is not listed', 3, [member(8, 1), member(9, -1)], false, null],
  [
    'the one that ran out last, the first of a tie',
    3,
    [member(1, -9), member(3, -2), member(2, -2)],
    false,
    3,
  ],
])('access and proposal with %s', async (_case, clubs, memberships, canCreate, preferredClubId) => {
  shop.answers['GET /clubs'] = clubList(clubs)
  shop.hold(...memberships)
  const { access } = await open()
  expect([access.canCreate, access.preferredClubId]).toEqual([canCreate, preferredClubId])
  expect(text().includes('选择俱乐部后显示会费')).toBe(preferredClubId === null)
})

test('the gate closes when the membership runs out', async () => {
  shop.hold({ club_id: 1, access_until: at(1500) })
  const { access } = await open()
  await pass(1600)
  expect([access.canCreate, access.canCreateNow()]).toEqual([true, false])
  await pass(400)
  expect(access.canCreate).toBe(false)
})

test('a payment blocks the ticket, and opens the gate once', async () => {
  const { onActivated, onBusy } = await open()
  const redeem = control('兑换并继续')
  control('去支付').click()
  expect(onBusy.mock.calls).toEqual([[true]])
  redeem.click()
  shop.tell(member(1, 30))
  shop.answers['GET /orders/N1'] = order('paid')
  await pass()
  await pass(2000)
  expect(shop.sent('POST /tickets/redeem')).toEqual([])
  expect([onActivated.mock.calls.length, onBusy.mock.lastCall]).toEqual([1, [false]])
})

test('a ticket blocks the payment', async () => {
  shop.answers['POST /tickets/redeem'] = never
  await open()
  await press('兑换并继续')
  expect(control('去支付').disabled).toBe(true)
})

test('who pays after a ticket failed is not charged the ticket as well', async () => {
  shop.answers['POST /tickets/redeem'] = lostReply
  const { onActivated } = await open()
  await press('兑换并继续')
  await press('去支付')
  shop.tell(member(1, 30))
  shop.answers['GET /orders/N1'] = order('paid')
  await pass(2000)
  expect([onActivated.mock.calls.length, shop.sent('POST /tickets/redeem').length]).toEqual([1, 1])
})

test('a ticket whose reply was lost takes no running payment away when it shows', async () => {
  shop.answers['POST /tickets/redeem'] = lostReply
  const { onActivated } = await open()
  await press('兑换并继续')
  await press('去支付')
  shop.answers['GET /me/ticket-status'] = () => ({ ticket_balance: 2 })
  shop.hold(member(1, 1))
  await refreshResources(['ticket-status'])
  await pass()
  expect([onActivated.mock.calls.length, text().includes('等待支付完成')]).toEqual([0, true])
  await press('放弃支付')
  expect(onActivated).toHaveBeenCalledOnce()
})

test('while the account lags nothing more is sold, and a refresh that stalls ends', async () => {
  const { onActivated, onBusy } = await open()
  await press('兑换并继续')
  expect(text()).toMatch(/^会员已开通，开房资格尚未同步。\s*刷新资格\s*$/)

  Object.assign(shop.answers, { 'GET /me': never, 'GET /clubs': never })
  await press('刷新资格')
  expect(text()).toContain('正在同步开房资格…')
  await pass(10_000)
  expect([onActivated.mock.calls, onBusy.mock.lastCall]).toEqual([[], [false]])

  shop.tell(member(1, 1))
  shop.answers['GET /clubs'] = clubList(1)
  await press('刷新资格')
  expect(onActivated).toHaveBeenCalledOnce()
})

test('a running order stays on screen when payments are switched off', async () => {
  await open()
  await press('去支付')
  featureFlags.payments = featureFlags.ticket_usage = false
  await pass()
  expect(text()).toContain('等待支付完成')
  await press('放弃支付')
  expect(text()).toContain('会员开通暂不可用，请稍后再试。')
})

test('a catalog that failed can be asked for again', async () => {
  shop.answers['GET /clubs'] = refusal('目录坏了')
  await open()
  expect(text()).toContain('目录坏了')
  shop.answers['GET /clubs'] = clubList(0)
  await press('重试查询')
  expect(text()).toContain('暂无可开通会员的俱乐部。')
})

test('a membership that was just bought elsewhere is waited for, not sold again', async () => {
  expectMembership(takeSnapshot(1))
  await open()
  expect(text()).toMatch(/^会员已开通，开房资格尚未同步。\s*刷新资格\s*$/)
})

test('an order that was left at one club is cancelled before the next at another', async () => {
  shop.answers['GET /clubs'] = clubList(2)
  shop.answers['GET /clubs/2/pricing'] = () => ({ membership: offer(1200) })
  shop.hold(member(1, -1))
  const { access, panel } = await open()
  await press('去支付')
  panel.unmount()
  shop.hold(member(2, -1))
  await open()
  expect(access.preferredClubId).toBe(2)
  await press('去支付')
  expect(shop.sent('POST /orders/N1/cancel')).toHaveLength(1)
  expect(shop.sent('POST /orders').map(({ club_id }) => club_id)).toEqual([1, 2])
})
