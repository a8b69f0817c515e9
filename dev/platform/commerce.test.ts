/*
 * Checks that orders and tickets stay consistent when steps are repeated, refused or delayed. Each
 * test gets a new platform with its first account signed in. Requests go through the API as a
 * client's would, while the controls read balances and bring about what a client can't, such as a
 * refund or a lost reply.
 */
import { randomUUID } from 'node:crypto'
import type { CheckinStatus } from '@vostrala/api/records/clubs'
import type { OrderCreated } from '@vostrala/api/records/commerce'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { enter } from './client'
import { startPlatform, type Platform } from './index'
import { FIRST_CLUB } from './world/clubs'

let platform: Platform
let call: Awaited<ReturnType<typeof enter>>['call']
let userId: number

beforeEach(async () => {
  platform = await startPlatform()
  userId = platform.accounts[0]!.userId
  call = (await enter(platform, platform.accounts[0]!)).call
})
afterEach(() => platform.stop())

const balance = () => platform.controls.commerce.ticketBalance(userId)
const testOrder = async () =>
  (await call<OrderCreated>('POST /orders', { kind: 'ticket', quantity: 1, gateway: 'sandbox' })).body

test('an order has one end: a paid one is not cancelled, a failed one not paid', async () => {
  const [paid, failed] = [await testOrder(), await testOrder()]
  const act = async ({ order }: OrderCreated, deed: string) =>
    (await call(`POST /orders/${order.order_no}/${deed}`)).status
  expect(Object.keys(paid.pay)).toEqual(['redirect_url', 'qr_code'])
  // The order of the two calls matters: the payment succeeds, and the cancellation that follows it
  // is refused.
  expect([await act(paid, 'simulate-payment'), await act(paid, 'cancel')]).toEqual([200, 409])
  platform.controls.commerce.endOrder(paid.order.order_no, 'refunded')
  platform.controls.commerce.endOrder(failed.order.order_no, 'failed')
  expect(await act(failed, 'simulate-payment')).toBe(409)
  expect(platform.controls.commerce.orders(userId).map(({ status }) => status)).toEqual([
    'refunded',
    'failed',
  ])
})

test('a request id stands for one redemption, also when its reply was lost', async () => {
  const before = balance()
  const request = { club_id: FIRST_CLUB, quantity: 2, request_id: randomUUID() }
  platform.controls.next.loseReply('POST /tickets/redeem')
  // The lost reply shows up as a body that can't be parsed, hence the `SyntaxError` from `call`.
  // The redemption itself took place, as the balance shows: two tickets are gone.
  await expect(call('POST /tickets/redeem', request)).rejects.toThrow(SyntaxError)
  expect(balance()).toBe(before - 2)
  // The same request again succeeds without taking more tickets. With the same id but another
  // quantity it is a conflict, and the balance stays at two below the start.
  expect((await call('POST /tickets/redeem', request)).status).toBe(200)
  expect((await call('POST /tickets/redeem', { ...request, quantity: 1 })).status).toBe(409)
  expect(balance()).toBe(before - 2)
})

test('tickets won with a full balance wait until there is room', async () => {
  const held = async () =>
    (await call<CheckinStatus>(`GET /clubs/${FIRST_CLUB}/checkin`)).body.pending_voucher_rewards
  // Fills the balance, so that the tickets won by the check-in message are held back.
  platform.controls.commerce.grantTickets(userId, 300)
  const { id } = (await call<{ id: number }>(`POST /conversations/club-service/${FIRST_CLUB}`, {})).body
  await call(`POST /conversations/${id}/messages`, { kind: 'checkin', client_msg_id: randomUUID() })
  expect(await held()).toBeGreaterThan(0)
  // Spending 50 tickets makes the room that the claim needs, so it has to come first.
  await call('POST /tickets/redeem', { club_id: FIRST_CLUB, quantity: 50, request_id: randomUUID() })
  await call(`POST /clubs/${FIRST_CLUB}/checkin/claim`)
  expect(await held()).toBe(0)
})
