import { expect, test, vi } from 'vitest'
import { featureFlags } from '../../core/data'
import { expectMembership } from '../expected-membership'
import { takeSnapshot } from '../membership-snapshot'
import {
  appRouter,
  at,
  clubList,
  control,
  DAY,
  fill,
  held,
  offer,
  order,
  pass,
  pick,
  press,
  refusal,
  text,
  useShop,
} from '../shop.fixture'
import MembershipRechargeFlow from './MembershipRechargeFlow.vue'

const shop = useShop()

async function open() {
  const [router, onClose] = [appRouter(), vi.fn()]
  await shop.show(MembershipRechargeFlow, { onClose }, [router])
  return { router, onClose }
}

async function choose() {
  const opened = await open()
  await pick('1号')
  await press('继续')
  return opened
}

test('asks for four fees at a time, the selected club next, a banning one never', async () => {
  const ids = [1, 2, 3, 4, 5, 6, 7, 8]
  const fees = held()
  const asked = () => ids.filter((id) => shop.sent(`GET /clubs/${id}/pricing`).length === 1)
  shop.answers['GET /clubs'] = clubList(ids.length)
  for (const id of ids) shop.answers[`GET /clubs/${id}/pricing`] = fees.answer
  shop.hold({ club_id: 2, banned_at: at(0) })
  await open()
  await pick('8号')
  expect(asked()).toEqual([1, 3, 4, 5])
  await fees.give(refusal('坏了')())
  expect(asked()).toEqual([1, 3, 4, 5, 8])
  await fees.give({ membership: offer(1250) })
  expect(asked()).toEqual([1, 3, 4, 5, 6, 8])
  expect(text()).toMatch(/会费暂不可用.*当前账号已被该俱乐部封禁.*¥12.50 \/ 月.*查询会费中…/)
})

test('with nothing to offer it neither asks for fees nor goes on', async () => {
  featureFlags.payments = featureFlags.ticket_usage = false
  await open()
  await pick('1号')
  expect([control('继续').disabled, shop.sent('GET /clubs/1/pricing')]).toEqual([true, []])
})

test('a membership that was paid for is told as long as the account shows the old one', async () => {
  expectMembership(takeSnapshot(1))
  await open()
  expect(text()).toContain('会员正在到账，无需重复充值')
  shop.hold({ club_id: 1, access_until: at(DAY) })
  await pass()
  expect(text()).toContain('会员有效期至')
})

test("tickets lead to a receipt, which stays until the club's page has opened", async () => {
  const { router, onClose } = await choose()
  await fill('使用张数', '3')
  await press('兑换并继续')
  expect(text()).toMatch(/日卡兑换.*兑换成功.*「1号俱乐部」会员期已延长 3 天.*会员有效期至 2026\/2\/\d/)
  const allow = router.beforeEach(() => false)
  await press('查看俱乐部')
  expect(text()).toContain('未能打开俱乐部，请重试')
  allow()
  await press('查看俱乐部')
  expect([router.currentRoute.value.fullPath, onClose.mock.calls.length]).toEqual(['/clubs?club=1', 1])
})

test('without tickets it goes on to the payment, where abandoning is no way out', async () => {
  shop.answers['GET /me/ticket-status'] = () => ({ ticket_balance: 0 })
  const { onClose } = await choose()
  await press('去支付')
  await press('放弃支付')
  await press('去支付')
  shop.answers['GET /orders/N1'] = order('paid')
  await pass(2000)
  expect(text()).toMatch(/支付成功.*会员权益已到账.*有效期同步后可在俱乐部查看。/)
  expect(onClose).not.toHaveBeenCalled()
})

test('another account closes it', async () => {
  const { onClose } = await choose()
  await shop.switchAccount()
  expect(onClose).toHaveBeenCalled()
})
