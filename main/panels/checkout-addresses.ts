/*
 * Decides which addresses the payment checkout may open, show and accept as the way back. A
 * checkout address passes the host check first, then the checks of its query, and is returned
 * unchanged or refused with a message for the user. The return check takes what it expects from
 * the `return_url` inside that same checkout address, so no state is kept between opening and
 * returning.
 */
import { site } from '@vostrala/site'
import { isRecord, isText } from '../ipc/read'
import { refuse } from '../ipc/registry'
import { isOrderNumber } from '../links/deep-link'

const RETURN_PATH = /^\/api\/v1\/pay\/return\/alipay\/[a-z][a-z\d-]{0,47}$/
const RECEIPT = /^[\w-]{43}$/

/**
 * `new URL` throws on text that is no address, so such text becomes null here.
 */
const parse = (value: string | null) => (value !== null && URL.canParse(value) ? new URL(value) : null)

export const readOrderNumber = (value: unknown): string =>
  isText(value) && isOrderNumber(value) ? value : refuse('支付订单不合法')

/** Whether the checkout may show an address. */
export function isAlipayNavigationUrl(value: string): boolean {
  const url = parse(value)
  // For `https:`, `port` is empty when the address names 443, so `:443` passes and `:8443`
  // doesn't.
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return false
  // The dot keeps `notalipay.com` out, which also ends with the domain.
  return url.hostname === site.paymentDomain || url.hostname.endsWith(`.${site.paymentDomain}`)
}

function productCode(url: URL): unknown {
  try {
    const content: unknown = JSON.parse(url.searchParams.get('biz_content') ?? '{}')
    return isRecord(content) ? content.product_code : undefined
  } catch {
    return undefined
  }
}

/** Returns the address if it is a signed request for the gateway's payment page. Refuses any other. */
export function isAlipayGatewayUrl(value: string): string {
  const url = isAlipayNavigationUrl(value) ? new URL(value) : null
  const isPayment =
    url?.origin === site.paymentGateway &&
    url.pathname === '/gateway.do' &&
    url.searchParams.get('method') === 'alipay.trade.page.pay' &&
    url.searchParams.get('sign_type') === 'RSA2' &&
    Boolean(url.searchParams.get('sign')) &&
    productCode(url) === 'FAST_INSTANT_TRADE_PAY'
  return isPayment ? value : refuse('支付页面地址无效，请重新下单')
}

export const readCheckoutUrl = (value: unknown): string =>
  isText(value) ? isAlipayGatewayUrl(value) : refuse('支付页面地址无效')

/** Whether an address leads from the checkout back to the platform, with the receipt of the same order. */
export function matchPaymentReturn(value: string, checkoutUrl: string): boolean {
  const candidate = parse(value)
  const expected = parse(parse(checkoutUrl)?.searchParams.get('return_url') ?? null)
  if (!candidate || !expected) return false
  // Without a receipt this is empty and fails `RECEIPT`, so two addresses that both lack one don't
  // match.
  const receipt = expected.searchParams.get('receipt') ?? ''
  const isReturnAddress =
    expected.protocol === 'https:' &&
    !expected.username &&
    !expected.password &&
    RETURN_PATH.test(expected.pathname) &&
    RECEIPT.test(receipt)
  // The rest of the query isn't compared, because the provider adds parameters of its own, such as
  // `trade_no`.
  return (
    isReturnAddress &&
    candidate.origin === expected.origin &&
    candidate.pathname === expected.pathname &&
    !candidate.username &&
    !candidate.password &&
    candidate.searchParams.get('receipt') === receipt
  )
}
