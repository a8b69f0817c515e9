import { beforeEach } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { at, DAY, pass, useServedPage } from '../core/api/served-page.fixture'
import { useAccount } from '../core/data'
import { control } from '../login/as-user.fixture'

export { at, DAY, held, never, pass, refusal } from '../core/api/served-page.fixture'
export { control, fill, recorded, text } from '../login/as-user.fixture'

export async function press(name: string) {
  control(name).click()
  await pass()
}

export async function pick(club: string) {
  const label = [...document.querySelectorAll('label')].find((row) => row.textContent.includes(club))!
  label.querySelector('input')!.click()
  await pass()
}

/** The timeout of a proxy: it isn't known whether the server has carried out the request. */
export const lostReply = () => new Response('', { status: 504 })

export const offer = (price_cents: number, list_price_cents = price_cents) => ({
  price_cents,
  list_price_cents,
  promo_label: '',
  promo_ends_at: null,
})

export const clubList = (count: number) => () => ({
  items: Array.from({ length: count }, (_, index) => ({ id: index + 1, name: `${index + 1}号俱乐部` })),
  total: count,
})

export const order = (status: string) => () => ({ order: { order_no: 'N1', status }, ticket_balance: 9 })

export function appRouter() {
  const component = { render: () => null }
  const routes = [
    { path: '/', component },
    { path: '/clubs', name: 'clubs', component },
    { path: '/payment/result/:orderNo', component },
  ]
  return createRouter({ history: createMemoryHistory(), routes })
}

/** Simulates a restart of the client. Only what is stored on this computer is still known. */
export async function startAgain(shop: ReturnType<typeof useShop>) {
  await shop.switchAccount()
  useAccount().currentUser = { id: 7 } as never
}

/** Delays every answer from now on. */
export function delayAnswers({ answers }: ReturnType<typeof useShop>, milliseconds = 12_000) {
  for (const [route, answer] of Object.entries(answers)) {
    answers[route] = async (...asked) => {
      await new Promise((resolve) => setTimeout(resolve, milliseconds))
      return answer(...asked)
    }
  }
}

/** One club, three ways to pay, three day tickets, and an order N1 that nobody has paid yet. */
export function useShop() {
  const shop = useServedPage(['payments', 'ticket_usage', 'realname'])
  beforeEach(() => {
    localStorage.clear()
    Object.assign(shop.answers, {
      'GET /clubs': clubList(1),
      'GET /clubs/1/pricing': () => ({ membership: offer(1800, 2500) }),
      'GET /pricing': () => ({ membership: offer(1500), ticket: offer(110), ticket_balance: 3 }),
      'GET /payment-methods': () => ({
        items: [
          { code: 'a', gateway: 'alipay', display_name: '支付宝', test_mode: false },
          { code: 'w', gateway: 'wechat', display_name: '微信', test_mode: false },
          { code: 't', gateway: 'alipay', display_name: '测试', test_mode: true },
        ],
      }),
      'POST /orders': ({ gateway }) => ({
        ...order('pending')(),
        pay: { qr_code: 'scan', redirect_url: gateway === 'alipay' ? 'https://pay' : undefined },
      }),
      'GET /orders/N1': order('pending'),
      'POST /orders/N1/cancel': () => ({}),
      'GET /me/ticket-status': () => ({ ticket_balance: 3 }),
      'POST /tickets/redeem': () => ({ access_until_after: at(3 * DAY) }),
    } satisfies typeof shop.answers)
  })
  return shop
}
