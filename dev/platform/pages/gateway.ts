import type { Orders } from '../domains/orders'
import type { Call } from '../http/call'
import { refuse } from '../http/refusal'
import { createRoutes, type Routes } from '../http/routes'
import type { World } from '../world'
import { button, escapeHtml, page, redirect } from './html'

const LATE_SETTLEMENT_MS = 3_000

/** The payment gateway. It reports a payment to the platform independently of the buyer's return, earlier or later. */
export function gateway(world: World, orders: Orders): Routes {
  const routes = createRoutes()

  function returnAddress({ query }: Call): URL {
    const value = query.get('return_url') ?? ''
    const address = URL.canParse(value) ? new URL(value) : null
    return address?.pathname.startsWith('/api/v1/pay/return/')
      ? address
      : refuse(400, 'bad_return', '返回地址不正确')
  }

  const over = () => page('收银台', '<p>这笔交易已经结束，不能再付款。</p>')

  routes.open('GET /gateway.do', (call) => {
    const content = JSON.parse(call.query.get('biz_content') ?? '{}') as Record<string, string>
    const order = world.orders.get(content.out_trade_no ?? '') ?? refuse(404, 'order_not_found', '订单不存在')
    if (order.status !== 'pending') return over()
    const to = (deed: string) =>
      `/${deed}/${order.order_no}?return_url=${encodeURIComponent(returnAddress(call).href)}`
    return page(
      '收银台',
      [
        `<p>订单 ${escapeHtml(order.order_no)}</p>`,
        `<p>应付 <strong>¥${escapeHtml(content.total_amount ?? '')}</strong></p>`,
        button('付款并返回', to('pay')),
        button('付款后留在此页', to('pay-and-stay'), true),
        button('付款，返回后 3 秒到账', to('pay-late'), true),
        button('不付款，直接返回', to('return'), true),
        button('关闭交易', to('close'), true),
      ].join(''),
    )
  })

  /** Adds a button's route. After `act`, the buyer reads the text `stay`, or returns to the platform without it. */
  function deed(name: string, act: (orderNo: string) => void, stay?: string) {
    routes.open(`POST /${name}/{orderNo}`, (call) => {
      const back = returnAddress(call)
      const orderNo = call.param('orderNo')
      if (world.orders.get(orderNo)?.status !== 'pending') return over()
      act(orderNo)
      back.searchParams.set('out_trade_no', orderNo)
      return stay ? page('收银台', `<p>${stay}</p>`) : redirect(back.href)
    })
  }
  deed('pay', orders.pay)
  deed('pay-and-stay', orders.pay, '付款成功。')
  deed('pay-late', (orderNo) => orders.payLater(orderNo, LATE_SETTLEMENT_MS))
  deed('return', () => {})
  deed('close', (orderNo) => orders.end(orderNo, 'closed'), '交易已关闭。')
  return routes
}
