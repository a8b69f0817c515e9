import { expect, test } from 'vitest'
import { appRouter, control, never, order, pass, press, refusal, text, useShop } from '../shop.fixture'
import TicketAccount from '../tickets/TicketAccount.vue'
import PaymentResultView from './PaymentResultView.vue'

const shop = useShop()
const checks = (orderNo = 'N1') => shop.sent(`GET /orders/${orderNo}`).length

async function open(orderNo = 'N1') {
  const router = appRouter()
  await router.push(`/payment/result/${orderNo}`)
  return { router, page: await shop.show(PaymentResultView, {}, [router]) }
}

test.each([
  ['paid', '支付已到账购买权益已到账，可以继续使用。', 1],
  ['partially_refunded', '支付已到账', 1],
  ['closed', '交易已关闭这笔交易已关闭。', 1],
  ['refunded', '订单已退款这笔订单已退款。', 1],
  ['failed', '确认支付结果正在确认到账，已付款时请勿重复付款。', 2],
])('an order that is %s', async (status, said, asked) => {
  shop.answers['GET /orders/N1'] = order(status)
  await open()
  await pass(2000)
  expect(text()).toContain(said)
  expect(checks()).toBe(asked)
})

test.each([
  ['fails', refusal('坏了')],
  ['stalls', never],
])('a paid order stays paid when /me %s, and the stock of tickets is read anew', async (_case, me) => {
  shop.answers['GET /tickets/batches'] = () => ({ items: [], total: 0 })
  await shop.show(TicketAccount)
  Object.assign(shop.answers, { 'GET /orders/N1': order('paid'), 'GET /me': me })
  await open()
  await pass(10_000)
  expect(text()).toContain('购买权益已到账')
  expect(control('重新确认').disabled).toBe(false)
  expect(shop.sent('GET /tickets/batches')).toHaveLength(2)
})

test('stops after thirty answers, counts anew for another order, and ends with the page', async () => {
  shop.answers['GET /orders/N2'] = order('pending')
  const { router, page } = await open()
  for (let round = 0; round < 35; round += 1) await pass(2000)
  expect(checks()).toBe(30)
  expect(text()).toMatch(/已停止自动确认。已付款时请勿重复付款/)
  await press('重新确认')
  await pass(2000)
  expect(checks()).toBe(31)
  window.dispatchEvent(new Event('focus'))
  await pass(2000)
  expect(checks()).toBe(33)
  expect(text()).toContain('正在确认到账')

  await router.push('/payment/result/N2')
  await pass()
  await pass(2000)
  page.unmount()
  await pass(4000)
  expect(checks('N2')).toBe(2)
})

test.each([
  ['N.1', 0],
  ['N'.repeat(129), 0],
  ['unknown', 1],
])('"%s" cannot be confirmed, and is not asked for again', async (orderNo, asked) => {
  await open(orderNo)
  await pass(4000)
  expect(text()).toContain('确认支付结果暂时无法确认这笔订单。')
  expect(checks(orderNo)).toBe(asked)
})
