import { expect, test } from 'vitest'
import { useAccount } from '../../core/data'
import { appRouter, order, pass, press, text, useShop } from '../shop.fixture'
import PaidOrderNotice from './PaidOrderNotice.vue'
import PaymentDialog from './PaymentDialog.vue'

const shop = useShop()

test('an order that is paid after its dialog has gone is told once, wherever the user is', async () => {
  await shop.show(PaidOrderNotice, {}, [appRouter()])
  const dialog = await shop.show(PaymentDialog, { kind: 'gift_code' })
  await press('去支付 ¥15.00')
  shop.answers['GET /orders/N1'] = order('pending')
  await pass(20_000)
  dialog.unmount()
  await pass(10_000)
  expect(text()).toBe('')

  shop.answers['GET /orders/N1'] = order('paid')
  await pass(10_000)
  expect(text()).toContain('订单 N1 已支付到账')
  await press('关闭提示')
  const asked = shop.sent('GET /orders/N1').length
  window.dispatchEvent(new Event('focus'))
  await pass(20_000)
  expect([text(), shop.sent('GET /orders/N1').length]).toEqual(['', asked])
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
  expect(text()).toContain('订单 N1 已支付到账')
  await shop.switchAccount()
  useAccount().currentUser = { id: 99 } as never
  await pass(10_000)
  expect(text()).toBe('')
})
