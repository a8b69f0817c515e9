/*
 * Creates orders, leads the client to a payment page or code, and hands out what was bought once
 * the money has arrived. An order starts as pending in `world.orders`. From there `pay` makes it
 * paid and grants the goods, while `end` or the cancel route closes it without granting anything.
 * `payLater` stands between the two: it marks the order as underway, which blocks cancelling until
 * its timer calls `pay`. The returned functions act on any order by number, whereas the routes for
 * a single order first check that it belongs to the user.
 */
import { randomBytes } from 'node:crypto'
import type { Order as OrderView, OrderCreated, PlatformPricing } from '@vostrala/api/records/commerce'
import { site } from '@vostrala/site'
import type { Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { paymentMethods, platformPrices, type Order } from '../world/commerce'
import type { User } from '../world/people'
import { grantGiftCodes, grantMembership, grantTickets, refuseBanned, ticketBalance } from './grants'

const MAXIMUM = { membership: 3, ticket: 24, gift_code: 24 }

/** Handles orders until the payment gateway reports that they are paid. */
export function createOrders(world: World, api: Routes) {
  // Another user's order gets the same 404 as an unknown number, so the answer doesn't reveal that
  // the order exists.
  const own = (call: Call, user: User): Order => {
    const order = world.orders.get(call.param('orderNo'))
    return order?.user_id === user.id ? order : refuse(404, 'order_not_found', '订单不存在')
  }

  const find = (orderNo: string) => world.orders.get(orderNo) ?? refuse(404, 'order_not_found', '订单不存在')
  /** Numbers of orders that are paid at the gateway, which hasn't reported it yet. */
  const underway = new Set<string>()

  /** Called when the gateway has received the money. Gives the user what the order was for. */
  function pay(orderNo: string): Order {
    const order = find(orderNo)
    underway.delete(orderNo)
    // Makes repeated reports harmless. A second call for a paid order returns here and grants
    // nothing again, and neither does a late timer for an order that was closed or paid in the
    // meantime.
    if (order.status !== 'pending') return order
    order.status = 'paid'
    const { user_id, club_id, quantity } = order
    // Membership is sold in units of 30 days, so a quantity of 3 grants 90 days. Tickets and gift
    // codes are granted by count.
    if (order.kind === 'membership' && club_id) grantMembership(world, user_id, club_id, quantity * 30)
    else if (order.kind === 'ticket') grantTickets(world, user_id, quantity, 'purchase', '购买日卡')
    else grantGiftCodes(world, user_id, quantity, orderNo)
    return order
  }

  function payLater(orderNo: string, milliseconds: number) {
    // `find` refuses an unknown number before any timer is set. From here until `pay` runs, the
    // order still reads as pending but can't be cancelled.
    underway.add(find(orderNo).order_no)
    // `unref` lets the process exit while a payment is still waiting.
    setTimeout(pay, milliseconds, orderNo).unref()
  }

  /** Ends an order in any way except payment. After a refund, the user still keeps what was bought. */
  function end(orderNo: string, status: Exclude<Order['status'], 'pending' | 'paid'>) {
    const order = find(orderNo)
    // A status that ends in "refunded" can follow only a paid order, and the other final statuses
    // only a pending one. A wrong transition throws an ordinary error instead of refusing a
    // request.
    const from = status.endsWith('refunded') ? 'paid' : 'pending'
    if (order.status !== from) throw new Error(`a ${order.status} order can't become ${status}`)
    order.status = status
  }

  /** Returns the address of the gateway's page. It contains the address to which that page leads back. */
  function checkoutUrl(order: Order, origin: string): string {
    const url = new URL(`${site.paymentGateway}/gateway.do`)
    // `URLSearchParams` escapes the values, so the query inside `return_url` stays part of that
    // one parameter. The receipt appears twice, as the signature and in the return address. The
    // amount is sent in yuan with two decimals: 1250 cents become "12.50".
    url.search = new URLSearchParams({
      method: 'alipay.trade.page.pay',
      sign_type: 'RSA2',
      sign: order.receipt,
      return_url: `${origin}/api/v1/pay/return/alipay/main?receipt=${order.receipt}`,
      biz_content: JSON.stringify({
        out_trade_no: order.order_no,
        product_code: 'FAST_INSTANT_TRADE_PAY',
        total_amount: (order.amount_cents / 100).toFixed(2),
        subject: '沃斯拉',
      }),
    }).toString()
    return url.href
  }

  api.signedIn('GET /pricing', (_call, user): PlatformPricing => ({
    ...platformPrices,
    ticket_balance: ticketBalance(world, user.id),
  }))
  api.signedIn('GET /payment-methods', () => ({ items: paymentMethods }))

  api.signedIn('POST /orders', (call, user): OrderCreated => {
    if (!world.settings.features.payments) refuse(403, 'feature_disabled', '支付暂未开放')
    const kind = call.text('kind') as Order['kind']
    const quantity = call.number('quantity') ?? 1
    // An empty `account_code` selects the first method of the gateway. Any other value must match
    // the method's code exactly.
    const method = paymentMethods.find(
      (entry) =>
        entry.gateway === call.text('gateway') && [entry.code, ''].includes(call.text('account_code')),
    )
    if (!(kind in MAXIMUM) || !method) refuse(400, 'invalid_argument', '订单内容不合法')
    if (!Number.isInteger(quantity) || quantity < 1 || quantity > MAXIMUM[kind])
      refuse(400, 'quantity_out_of_range', '购买数量不合法')
    if (user.phone && !user.realname_verified) refuse(400, 'realname_required', '支付前需要先完成实名认证')
    const club = world.club(call.number('club_id'))
    // Membership needs a club and the other kinds must not name one. `pay` relies on this, because
    // a membership order without a club would fall through to its gift code branch.
    if (kind === 'membership' && !club) refuse(404, 'club_not_found', '俱乐部不存在')
    if (kind !== 'membership' && club) refuse(400, 'invalid_argument', '订单内容不合法')
    if (club) refuseBanned(world, user.id, club.id)
    // Tickets have their own platform price and a membership costs what its club charges. Gift
    // codes have no club, so they fall back to the platform's membership price.
    const price = kind === 'ticket' ? platformPrices.ticket : (club ?? platformPrices.membership)
    // The amount is fixed when the order is created: 3 units at 1500 cents are stored as 4500, and
    // a later price change doesn't touch it.
    const order: Order = {
      order_no: `VSL${world.clock.now()}${randomBytes(3).toString('hex').toUpperCase()}`,
      user_id: user.id,
      kind,
      club_id: club?.id ?? null,
      quantity,
      amount_cents: price.price_cents * quantity,
      gateway: method.gateway,
      status: 'pending',
      receipt: randomBytes(32).toString('base64url'),
      created_at: world.clock.iso(),
    }
    world.orders.set(order.order_no, order)
    const page = { redirect_url: checkoutUrl(order, call.origin) }
    const code = { qr_code: `weixin://wxpay/bizpayurl?pr=${order.order_no}` }
    // A test order has both a page and a code, as decoys. A client must use neither.
    const toPay = method.test_mode ? { ...page, ...code } : method.gateway === 'alipay' ? page : code
    return { order: { order_no: order.order_no, status: order.status }, pay: toPay }
  })

  api.signedIn('GET /orders/{orderNo}', (call, user): OrderView => {
    const { order_no, status } = own(call, user)
    return { order: { order_no, status }, ticket_balance: ticketBalance(world, user.id) }
  })

  api.signedIn('POST /orders/{orderNo}/cancel', (call, user) => {
    const order = own(call, user)
    // Closed and failed orders pass this check and stay as they are, so a client can repeat a
    // cancellation without getting an error.
    if (underway.has(order.order_no) || !['pending', 'closed', 'failed'].includes(order.status))
      refuse(409, 'order_paid', '订单已支付，不能取消')
    if (order.status === 'pending') order.status = 'closed'
    return {}
  })

  api.signedIn('POST /orders/{orderNo}/simulate-payment', (call, user) => {
    const order = own(call, user)
    if (order.gateway !== 'sandbox') refuse(400, 'not_a_test_order', '只有测试订单可以模拟付款')
    // A paid order is accepted too. `pay` then returns early, so repeating the simulated payment
    // succeeds without a second grant.
    if (order.status !== 'pending' && order.status !== 'paid') refuse(409, 'order_closed', '订单已关闭')
    pay(order.order_no)
    return {}
  })

  return {
    pay,
    payLater,
    end,
    /** The user's orders, oldest first. */
    of: (userId: number) => [...world.orders.values()].filter((order) => order.user_id === userId),
  }
}

export type Orders = ReturnType<typeof createOrders>
