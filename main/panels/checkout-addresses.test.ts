/*
 * Pins down the three address checks of the checkout: the request that opens it, the pages it may
 * visit and the way back. The refused requests start from one valid payment request and change a
 * single part, so a failure points to the condition that broke. For the way back, the return
 * address inside the request varies as well.
 */
import { expect, test } from 'vitest'
import { isAlipayGatewayUrl, isAlipayNavigationUrl, matchPaymentReturn } from './checkout-addresses'

/**
 * A receipt has exactly 43 characters; the case with one more `r` relies on this length.
 */
const receipt = 'r'.repeat(43)
const back = `https://api.vostrala.com/api/v1/pay/return/alipay/main?receipt=${receipt}`

function checkoutUrl(
  changes: Record<string, string> = {},
  gateway = 'https://openapi.alipay.com/gateway.do',
) {
  // `changes` comes last, so a case can replace a parameter, but not drop it: `sign: ''` stands
  // for a request without a signature.
  const query = {
    method: 'alipay.trade.page.pay',
    sign_type: 'RSA2',
    sign: 'x',
    biz_content: '{"product_code":"FAST_INSTANT_TRADE_PAY"}',
    return_url: back,
    ...changes,
  }
  return `${gateway}?${String(new URLSearchParams(query))}`
}

test('accepts a signed request for the payment page', () => {
  expect(isAlipayGatewayUrl(checkoutUrl())).toBe(checkoutUrl())
})

test.each([
  ['another method', checkoutUrl({ method: 'alipay.trade.refund' })],
  ['a weak signature', checkoutUrl({ sign_type: 'RSA' })],
  ['no signature', checkoutUrl({ sign: '' })],
  ['another product', checkoutUrl({ biz_content: '{}' })],
  ['content that is no record', checkoutUrl({ biz_content: 'null' })],
  ['broken content', checkoutUrl({ biz_content: '{' })],
  ['another host of the provider', checkoutUrl({}, 'https://mclient.alipay.com/gateway.do')],
  ['another path', checkoutUrl({}, 'https://openapi.alipay.com/')],
  ['a port', checkoutUrl({}, 'https://openapi.alipay.com:8443/gateway.do')],
])('refuses %s', (_case, url) => {
  expect(() => isAlipayGatewayUrl(url)).toThrow('支付页面地址无效，请重新下单')
})

test.each([
  ['https://alipay.com/', true],
  ['https://excashier.alipay.com/standard?x=1', true],
  ['http://excashier.alipay.com/', false],
  ['https://notalipay.com/', false],
  ['https://alipay.com.example/', false],
  ['https://me@alipay.com/', false],
  ['no address', false],
])('the checkout may go to %s: %s', (url, allowed) => {
  expect(isAlipayNavigationUrl(url)).toBe(allowed)
})

// `replace` changes the first match alone: the receipt becomes `ss` and 41 times `r`, which is
// still well formed but belongs to another order.
test.each([
  ['with what the provider adds', `${back}&trade_no=1`, back, true],
  ['with the receipt of another order', back.replace('rr', 'ss'), back, false],
  ['to another host', back.replace('api.', 'www.'), back, false],
  ['to an address that is no return address', 'https://a.example/', 'https://a.example/', false],
  ['with a receipt that is none', `${back}r`, `${back}r`, false],
])('a return %s', (_case, url, returnUrl, matches) => {
  expect(matchPaymentReturn(url, checkoutUrl({ return_url: returnUrl }))).toBe(matches)
})
