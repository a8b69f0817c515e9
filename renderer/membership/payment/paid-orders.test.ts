import { expect, test } from 'vitest'
import { computed } from 'vue'
import { useAccount } from '../../core/data'
import { frameNotice } from '../../ui'
import { isMembershipArriving } from '../arriving-membership'
import { expectMembership } from '../expected-membership'
import { takeSnapshot } from '../membership-snapshot'
import {
  appRouter,
  at,
  DAY,
  delayAnswers,
  lostReply,
  never,
  order,
  pass,
  press,
  startAgain,
  text,
  useShop,
} from '../shop.fixture'
import TicketRedemptionDialog from '../tickets/TicketRedemptionDialog.vue'
import PaidOrderNotice from './PaidOrderNotice'
import PaymentDialog from './PaymentDialog.vue'

const shop = useShop()
const told = () => frameNotice.notices.value.map(({ text }) => text).join()

test('an order that is paid after its dialog has gone is told once, wherever the user is', async () => {
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  const dialog = await shop.show(PaymentDialog, { kind: 'gift_code' })
  await press('去支付 ¥15.00')
  shop.answers['GET /orders/N1'] = order('pending')
  await pass(20_000)
  dialog.unmount()
  await pass(10_000)
  expect(told()).toBe('')

  shop.answers['GET /orders/N1'] = order('paid')
  await pass(10_000)
  expect(told()).toContain('订单 N1 已支付到账')
  frameNotice.dismiss()
  await pass()
  const asked = shop.sent('GET /orders/N1').length
  window.dispatchEvent(new Event('focus'))
  await pass(20_000)
  expect([told(), shop.sent('GET /orders/N1').length]).toEqual(['', asked])
})

test('an old order is asked for when the user comes back, and not all the time', async () => {
  const dialog = await shop.show(PaymentDialog, { kind: 'ticket' })
  await press('去支付 ¥1.10')
  dialog.unmount()
  await pass(16 * 60_000)
  const asked = () => shop.sent('GET /orders/N1').length
  const before = asked()
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  await pass(60_000)
  expect(asked()).toBe(before + 1)
  window.dispatchEvent(new Event('focus'))
  await pass(60_000)
  expect(asked()).toBe(before + 2)
})

test('only the account that paid is told', async () => {
  const dialog = await shop.show(PaymentDialog, { kind: 'ticket' })
  await press('去支付 ¥1.10')
  dialog.unmount()
  shop.answers['GET /orders/N1'] = order('paid')
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  expect(told()).toContain('订单 N1 已支付到账')
  await shop.switchAccount()
  useAccount().currentUser = { id: 99 } as never
  await pass(10_000)
  expect(told()).toBe('')
})

test('who is about to pay once more reads of the first payment, and keeps the page', async () => {
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  const dialog = await shop.show(PaymentDialog, { kind: 'ticket' })
  await press('去支付 ¥1.10')
  dialog.unmount()
  shop.answers['POST /orders'] = () => ({ order: { order_no: 'N2', status: 'pending' } })
  shop.answers['GET /orders/N2'] = order('pending')
  await shop.show(PaymentDialog, { kind: 'gift_code' })
  await press('去支付 ¥15.00')
  shop.answers['GET /orders/N1'] = order('paid')
  await pass(10_000)
  expect(told()).toBe('购买日卡：订单 N1 已支付到账，无需再次付款')
  expect(frameNotice.current.value?.action).toBeUndefined()
})

test('who orders again while the first order’s cancel hangs reads all the same that it was paid', async () => {
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  const dialog = await shop.show(PaymentDialog, { kind: 'ticket' })
  await press('去支付 ¥1.10')
  dialog.unmount()
  Object.assign(shop.answers, {
    'POST /orders': () => ({ order: { order_no: 'N2', status: 'pending' } }),
    'GET /orders/N2': order('pending'),
    'POST /orders/N1/cancel': never,
  })
  await shop.show(PaymentDialog, { kind: 'ticket' })
  shop.answers['GET /orders/N1'] = order('paid')
  delayAnswers(shop, 1000)
  await press('去支付 ¥1.10')
  await pass(30_000)
  expect(text()).toContain('N2')
  expect(told()).toContain('订单 N1 已支付到账')
})

test('who has paid two orders for the same reads of both', async () => {
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  shop.answers['POST /orders/N1/cancel'] = lostReply
  for (const order_no of ['N1', 'N2']) {
    shop.answers['POST /orders'] = () => ({ order: { order_no, status: 'pending' } })
    const dialog = await shop.show(PaymentDialog, { kind: 'ticket' })
    await press('去支付 ¥1.10')
    dialog.unmount()
  }
  Object.assign(shop.answers, { 'GET /orders/N1': order('paid'), 'GET /orders/N2': order('paid') })
  await shop.show(PaymentDialog, { kind: 'ticket' })
  await pass(10_000)
  for (const number of ['N1', 'N2']) expect(text() + told()).toContain(`订单 ${number} 已支付到账`)
})

test('a membership that was paid for is on its way after a restart too, until it has arrived', async () => {
  shop.hold({ club_id: 1, access_until: at(-DAY) })
  await shop.show(PaymentDialog, { kind: 'membership', clubId: 1 })
  await press('去支付')
  shop.answers['GET /orders/N1'] = order('paid')
  await pass(2000)
  await startAgain(shop)
  shop.hold({ club_id: 1, access_until: at(-DAY) })
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  expect(isMembershipArriving(1)).toBe(true)
  shop.tell({ club_id: 1, access_until: at(30 * DAY) })
  await pass(10_000)
  shop.hold({ club_id: 1, access_until: at(-DAY) })
  expect(isMembershipArriving(1)).toBe(false)
})

test('a membership that never comes isn’t promised for ever', async () => {
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  const promised = computed(() => isMembershipArriving(1))
  expectMembership(takeSnapshot(1))
  expect(promised.value).toBe(true)
  await pass(16 * 60_000)
  expect(promised.value).toBe(false)
})

test.each([
  '{',
  '{"orders":5}',
  '{"orders":[null],"arriving":[]}',
  '{"orders":[],"arriving":[],"redemption":{}}',
])('who has %s stored can buy all the same', async (stored) => {
  localStorage.setItem('vsl.pref.7.purchases', stored)
  await startAgain(shop)
  const tickets = await shop.show(TicketRedemptionDialog, { clubId: 1, clubName: '甲' })
  expect(text()).toContain('3 张可用日卡')
  tickets.unmount()
  await shop.show(PaymentDialog, { kind: 'ticket' })
  await press('去支付 ¥1.10')
  expect(text()).toContain('等待支付完成')
})
