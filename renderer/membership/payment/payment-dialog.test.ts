import { describe, expect, test, vi } from 'vitest'
import { h } from 'vue'
import { featureFlags, notifyResourceChange, useAccount } from '../../core/data'
import { field } from '../../login/as-user.fixture'
import { isMembershipArriving } from '../arriving-membership'
import {
  at,
  control,
  DAY,
  delayAnswers,
  fill,
  held,
  lostReply,
  never,
  offer,
  order,
  pass,
  press,
  recorded,
  refusal,
  text,
  useShop,
} from '../shop.fixture'
import PaymentDialog from './PaymentDialog.vue'
import { promoRemaining } from './quote'

const shop = useShop()
const inline = { disabled: false, preferTickets: false }

async function open(props: object = {}) {
  const on = { onPaid: vi.fn(), onClose: vi.fn(), onBusy: vi.fn() }
  const dialog = await shop.show(PaymentDialog, { kind: 'membership', clubId: 1, ...props, ...on })
  return { dialog, ...on }
}

async function waiting(props: object = {}) {
  const opened = await open(props)
  await press('去支付')
  return opened
}

const polls = () => shop.sent('GET /orders/N1').length

describe('the quote', () => {
  test.each([
    ['0', 1, '¥1.10'],
    ['', 1, '¥1.10'],
    ['3.9', 3, '¥3.30'],
    ['99', 24, '¥26.40'],
  ])('a quantity typed as "%s" is shown and ordered as %i', async (typed, quantity, total) => {
    await open({ kind: 'ticket' })
    await fill('数量（张）', typed)
    const input = field('数量（张）')
    input.dispatchEvent(new Event('change'))
    await pass()
    expect(input.value).toBe(String(quantity))
    await press(`去支付 ${total}`)
    expect(shop.sent('POST /orders')).toEqual([
      { kind: 'ticket', club_id: null, quantity, gateway: 'alipay', account_code: 'a', channel: 'native' },
    ])
  })

  test('offers nothing without a price, and no payment without a method', async () => {
    shop.answers['GET /pricing'] = () => ({ membership: offer(1500) })
    const { dialog } = await open({ kind: 'ticket' })
    expect(text()).not.toMatch(/¥|取消/)
    dialog.unmount()
    shop.answers['GET /payment-methods'] = () => ({})
    await open()
    expect(text()).toContain('暂时没有可用的支付方式，请稍后再试')
    expect(control('去支付').disabled).toBe(true)
  })

  test('that failed can be asked for again', async () => {
    shop.answers['GET /clubs/1/pricing'] = refusal('暂时查不到')
    await open()
    shop.answers['GET /clubs/1/pricing'] = () => ({ membership: offer(1800) })
    await press('重试')
    expect(control('去支付').disabled).toBe(false)
  })

  test('follows the newest price, keeps the chosen method, and forgets a failure that is over', async () => {
    shop.answers['GET /clubs/1/pricing'] = refusal('暂时查不到')
    await open()
    expect(text()).toContain('暂时查不到')
    const slow = held()
    const reload = (answer: () => unknown) => {
      shop.answers['GET /clubs/1/pricing'] = answer
      notifyResourceChange(['pricing'])
      return pass()
    }
    await reload(() => ({ membership: offer(1800) }))
    await press('微信')
    await reload(slow.answer)
    await reload(() => ({ membership: offer(900, 1000) }))
    await slow.give({ membership: offer(1800) })
    expect(text()).toMatch(/合计¥9.00已优惠−¥1.00/)
    expect(text()).not.toContain('暂时查不到')
    expect(control('微信').getAttribute('aria-pressed')).toBe('true')
  })

  test.each([
    [null, ''],
    [at(0), '即将结束'],
    [at(DAY), '今天结束'],
    [at(DAY + 1), '还剩 2 天'],
  ])('a promotion that ends at %s says "%s"', (end, said) => {
    expect(promoRemaining(end)).toBe(said)
  })

  test('without a real name nothing is ordered, whatever the flag says', async () => {
    featureFlags.realname = false
    Object.assign(useAccount().currentUser!, { phone: '138', realname_verified: false })
    await waiting({ inline })
    expect(text()).toContain('请先在个人中心完成实名认证')
    await waiting()
    await vi.dynamicImportSettled()
    await pass()
    expect(control('关闭实名认证')).toBeDefined()
    expect(shop.sent('POST /orders')).toEqual([])
  })
})

describe('an order', () => {
  test('is made once by a double click, and the owner hears of it at once', async () => {
    const { onBusy } = await open()
    const pay = control('去支付')
    pay.click()
    expect(onBusy.mock.calls).toEqual([[true]])
    pay.click()
    await pass()
    expect(shop.sent('POST /orders')).toHaveLength(1)
    expect(shop.app.openPaymentWindow.mock.calls).toEqual([['N1', 'https://pay']])
  })

  test.each([
    ['shows the later end', () => shop.tell({ club_id: 1, access_until: at(31 * DAY) }), at(31 * DAY)],
    ['lags behind', () => shop.tell({ club_id: 1, access_until: at(DAY) }), undefined],
    ['fails', () => (shop.answers['GET /me'] = refusal('坏了')), undefined],
    ['never answers', () => (shop.answers['GET /me'] = never), undefined],
  ])('that is paid ends well when /me %s', async (_case, arrange, accessUntil) => {
    shop.hold({ club_id: 1, access_until: at(DAY) })
    const { onPaid, onBusy } = await waiting()
    arrange()
    shop.answers['GET /orders/N1'] = order('paid')
    await pass(2000)
    await pass(10_000)
    expect(text()).toContain('支付成功')
    expect(onPaid.mock.calls).toEqual([[{ method: 'payment', accessUntil }]])
    expect([polls(), onBusy.mock.lastCall]).toEqual([1, [false]])
    expect(shop.app.closePaymentWindow).toHaveBeenCalledWith('N1')
  })

  test('that is paid asks for the money no more, however long the account takes', async () => {
    await waiting()
    expect(text()).toContain('请在支付宝收银台窗口完成支付')
    shop.answers['GET /me'] = never
    shop.answers['GET /orders/N1'] = order('paid')
    await pass(2000)
    expect(text()).toContain('已付款，正在到账')
    expect(text()).not.toContain('完成支付')
  })

  test('is polled one request at a time, and a stalled one counts as lost', async () => {
    shop.answers['GET /orders/N1'] = never
    await waiting()
    await pass(11_000)
    expect(polls()).toBe(1)
    shop.answers['GET /orders/N1'] = order('paid')
    await pass(3000)
    expect(text()).toContain('支付成功')
  })

  test.each(['failed', 'closed'])('that is %s leads back to the quote', async (status) => {
    await waiting()
    shop.answers['GET /orders/N1'] = order(status)
    await pass(2000)
    await pass(6000)
    expect(text()).toContain('这笔支付没有完成，可以重新下单')
    expect([polls(), control('去支付').disabled]).toEqual([1, false])
    expect(shop.app.closePaymentWindow).toHaveBeenCalledWith('N1')
  })

  test('that is paid after it had failed is told as paid, and no more as failed', async () => {
    await waiting()
    shop.answers['GET /orders/N1'] = order('failed')
    await pass(2000)
    shop.answers['GET /orders/N1'] = order('paid')
    await pass(10_000)
    expect(text()).toContain('之前的订单 N1 已支付到账')
    expect(text()).not.toContain('没有完成')
  })

  test('is placed and paid although the server takes 12 s for each answer', async () => {
    shop.answers['GET /orders/N1'] = order('paid')
    delayAnswers(shop)
    await open()
    await pass(12_000)
    await press('去支付')
    await pass(12_000)
    expect(text()).toContain('等待支付完成')
    await pass(2000 + 12_000)
    expect(text()).toContain('已付款，正在到账')
  })

  test('whose creation stalls gives the dialog back', async () => {
    shop.answers['POST /orders'] = never
    await waiting()
    await pass(30_000)
    expect(text()).toContain('服务端没有及时响应')
    expect(control('关闭').disabled).toBe(false)
  })

  test('of the test mode uses neither the address nor the code that come with it', async () => {
    shop.answers['POST /orders/N1/simulate-payment'] = () => ({})
    await open()
    await press('测试')
    await press('去支付')
    expect(shop.app.openPaymentWindow).not.toHaveBeenCalled()
    expect(document.querySelector('[aria-label=支付二维码]')).toBeNull()
    await press('确认测试付款')
    expect(text()).toContain('已确认测试付款，正在等待到账')
    expect(() => control('确认测试付款')).toThrow('Nothing is called')
  })

  test('outlives its dialog, whose window and polling end', async () => {
    const { dialog } = await waiting()
    dialog.unmount()
    await pass(6000)
    expect([polls(), shop.sent('POST /orders/N1/cancel')]).toEqual([0, []])
    expect(shop.app.closePaymentWindow).toHaveBeenCalledWith('N1')
  })

  test('that arrives after the dialog has gone opens no window', async () => {
    const created = held()
    shop.answers['POST /orders'] = created.answer
    const { dialog } = await waiting()
    dialog.unmount()
    await created.give({ ...order('pending')(), pay: { redirect_url: 'https://pay' } })
    await pass(4000)
    expect([polls(), shop.app.openPaymentWindow.mock.calls]).toEqual([0, []])
  })
})

describe('abandoning', () => {
  test.each([
    ['is refused', refusal('订单已支付'), '订单已支付'],
    ['stalls', never, '服务端没有及时响应'],
  ])('in place, when the cancel %s, goes on waiting', async (_case, cancel, said) => {
    shop.answers['POST /orders/N1/cancel'] = cancel
    const { onPaid } = await waiting({ returnToQuoteOnAbandon: true })
    await press('放弃支付')
    await pass(10_000)
    expect(text()).toContain(said)
    shop.answers['GET /orders/N1'] = order('paid')
    await pass(2000)
    expect(onPaid).toHaveBeenCalledOnce()
  })

  test('drops a poll that answers meanwhile: the cancel decides', async () => {
    const [poll, cancel] = [held(), held()]
    Object.assign(shop.answers, { 'GET /orders/N1': poll.answer, 'POST /orders/N1/cancel': cancel.answer })
    const { onPaid, onClose } = await waiting({ inline })
    await pass(2000)
    await press('放弃支付')
    await poll.give(order('paid')())
    await cancel.give({})
    expect([onPaid.mock.calls, onClose.mock.calls, control('去支付').disabled]).toEqual([[], [], false])
  })

  test('an order that was just paid ends with its receipt, not with a dialog that vanishes', async () => {
    shop.answers['POST /orders/N1/cancel'] = refusal('订单已支付')
    const { onClose } = await waiting()
    await press('放弃支付')
    expect(text()).toContain('订单已支付')
    shop.answers['GET /orders/N1'] = order('paid')
    await pass(2000)
    expect(text()).toContain('支付成功')
    expect(onClose).not.toHaveBeenCalled()
  })

  test.each([
    ['is paid', order('paid'), '支付成功', 0],
    ['is over', order('closed'), '', 1],
    ['can still be paid', order('pending'), '订单还可以付款', 0],
    ['is unknown', never, '暂时无法确认订单状态', 0],
  ])('with a lost cancel, when the order %s', async (_case, state, said, closed) => {
    Object.assign(shop.answers, { 'POST /orders/N1/cancel': lostReply, 'GET /orders/N1': state })
    const { onClose } = await waiting()
    await press('放弃支付')
    await pass(5000)
    expect(text()).toContain(said)
    expect(onClose).toHaveBeenCalledTimes(closed)
  })

  test.each([
    ['lost', 'closes the dialog', lostReply, {}, 1],
    ['refused', 'closes the dialog', refusal('订单已支付'), {}, 1],
    ['lost', 'leads back to the quote', lostReply, { returnToQuoteOnAbandon: true }, 0],
    ['refused', 'leads back to the quote', refusal('订单已支付'), { inline }, 0],
  ])('once more after the cancel was %s %s', async (_how, _where, cancel, props, closed) => {
    shop.answers['POST /orders/N1/cancel'] = cancel
    const { onClose } = await waiting(props)
    await press('放弃支付')
    await press('放弃支付')
    expect(onClose).toHaveBeenCalledTimes(closed)
    expect(text().includes('上一笔订单还没有取消')).toBe(!closed)
  })
})

describe('an order of which the client has lost sight', () => {
  const orders = () => shop.sent('POST /orders').length
  const cancels = () => shop.sent('POST /orders/N1/cancel').length

  async function leaveOne() {
    const { dialog } = await waiting()
    dialog.unmount()
  }

  test('is cancelled before the next one for the same, which is placed even if that fails', async () => {
    await leaveOne()
    await open({ kind: 'ticket' })
    await press('去支付 ¥1.10')
    expect([cancels(), orders()]).toEqual([0, 2])
    shop.answers['POST /orders/N1/cancel'] = lostReply
    await waiting()
    expect([cancels(), orders()]).toEqual([1, 3])
  })

  test.each([0, 12_000])('and that was paid is told before the next, by answers of %i ms', async (delay) => {
    await leaveOne()
    shop.answers['GET /orders/N1'] = order('paid')
    delayAnswers(shop, delay)
    await open()
    await pass(delay)
    expect(text()).toContain('之前的订单 N1 已支付到账')
    await press('去支付')
    expect(orders()).toBe(2)
  })

  test('and that was paid is told although the price doesn’t come', async () => {
    await leaveOne()
    Object.assign(shop.answers, { 'GET /orders/N1': order('paid'), 'GET /clubs/1/pricing': never })
    await open()
    expect(text()).toContain('之前的订单 N1 已支付到账')
  })

  test.each([
    ['came just before the press', 'paid', '之前的订单 N1 已支付到账'],
    ['is on its way', 'pending', '之前的订单 N1 正在确认到账'],
  ])('is told once, instead of ordering, when the money %s', async (_case, status, said) => {
    await leaveOne()
    await open()
    Object.assign(shop.answers, {
      'POST /orders/N1/cancel': refusal('订单已支付'),
      'GET /orders/N1': order(status),
    })
    await press('去支付')
    expect(text()).toContain(said)
    expect(orders()).toBe(1)
    await press('去支付')
    expect(orders()).toBe(2)
  })

  test('and that has failed is no money on its way, although the server won’t cancel it', async () => {
    await leaveOne()
    await open()
    Object.assign(shop.answers, {
      'POST /orders/N1/cancel': refusal('订单已失败'),
      'GET /orders/N1': order('failed'),
    })
    await press('去支付')
    expect(orders()).toBe(2)
  })

  test('keeps nobody waiting for long when the server is silent', async () => {
    await leaveOne()
    Object.assign(shop.answers, { 'POST /orders/N1/cancel': never, 'GET /orders/N1': never })
    await waiting()
    await pass(10_000)
    expect(orders()).toBe(2)
  })

  test('is asked for by one request at a time, though the server is silent', async () => {
    await leaveOne()
    shop.answers['GET /orders/N1'] = never
    const fetching = vi.spyOn(globalThis, 'fetch')
    await open()
    await pass(25_000)
    const running = fetching.mock.calls.filter(
      ([address, init]) => String(address).endsWith('/orders/N1') && !init!.signal!.aborted,
    )
    expect(running).toHaveLength(1)
  })

  test('is no news after a day', async () => {
    await leaveOne()
    await pass(25 * 3_600_000)
    shop.answers['GET /orders/N1'] = order('paid')
    await open()
    expect(text()).not.toContain('N1')
  })
})

describe('a code', () => {
  const preview = (fields: object) => () => ({
    kind: 'membership',
    needs_club: true,
    clubs: [{ id: 1, eligible: true }],
    max_price_cents: 1500,
    value: 30,
    ...fields,
  })
  const result = () => ({ kind: 'membership', days: 30, access_until: at(30 * DAY) })

  test.each([
    [{ kind: 'ticket' }, '请输入会员兑换码'],
    [{ clubs: [{ id: 2, eligible: true }] }, '此兑换码不能用于当前俱乐部'],
    [{ clubs: [{ id: 1, eligible: false }] }, '当前俱乐部会费高于兑换码面值 ¥15.00，无法兑换'],
    [{ needs_club: false, club_id: 2, club_name: '别家' }, '此兑换码仅限「别家」使用，请前往对应俱乐部兑换'],
  ])('previewed as %j is not spent', async (fields, said) => {
    shop.answers['POST /redeem/preview'] = preview(fields)
    await open({ initialRedeemCode: 'GIFT' })
    await press('确认兑换')
    expect(text()).toContain(said)
    expect(shop.sent('POST /redeem')).toEqual([])
  })

  test.each([
    [{}, 1],
    [{ needs_club: false, club_id: 1 }, null],
  ])(
    'previewed as %j is redeemed, though answers take 12 s and /me stalls afterwards',
    async (fields, club_id) => {
      Object.assign(shop.answers, {
        'POST /redeem/preview': preview(fields),
        'POST /redeem': result,
        'GET /me': never,
      })
      delayAnswers(shop)
      const { onPaid } = await open({ initialRedeemCode: ' GIFT ' })
      expect(recorded()).not.toContain('会员兑换码')
      await press('确认兑换')
      await pass(24_000)
      await pass(10_000)
      expect(shop.sent('POST /redeem')).toEqual([{ code: 'GIFT', club_id }])
      expect(onPaid.mock.calls).toEqual([[{ method: 'redeem', accessUntil: at(30 * DAY), days: 30 }]])
      expect(shop.sent('GET /clubs/1/pricing')).toEqual([])
    },
  )

  test.each([
    ['was lost, and the account shows the days', lostReply, 31, '会员期已延长 30 天'],
    ['was lost, and the account shows nothing new', lostReply, 1, '服务端没有及时响应'],
    ['is a refusal, whatever the account shows', refusal('已使用'), 31, '已使用'],
  ])('whose reply %s', async (_case, reply, days, said) => {
    Object.assign(shop.answers, { 'POST /redeem/preview': preview({}), 'POST /redeem': reply })
    shop.hold({ club_id: 1, access_until: at(DAY) })
    shop.tell({ club_id: 1, access_until: at(days * DAY) })
    await open({ initialRedeemCode: 'GIFT' })
    await press('确认兑换')
    await pass(3000)
    expect(text()).toContain(said)
  })

  test('whose reply was lost succeeds as soon as the account shows the days', async () => {
    Object.assign(shop.answers, { 'POST /redeem/preview': preview({}), 'POST /redeem': lostReply })
    const { onPaid } = await open({ initialRedeemCode: 'GIFT' })
    await press('确认兑换')
    await pass(3000)
    shop.answers['POST /redeem/preview'] = refusal('兑换码已使用')
    await press('确认兑换')
    expect(text()).toContain('兑换码已使用。刚才的兑换可能已经成功')
    expect(isMembershipArriving(1)).toBe(true)
    shop.hold({ club_id: 1, access_until: at(30 * DAY) })
    await pass()
    expect(text()).toContain('会员期已延长 30 天')
    expect(onPaid.mock.calls).toEqual([[{ method: 'redeem', accessUntil: at(30 * DAY), days: 30 }]])
  })

  test("typed inline doesn't submit the owner's form, and shows the server's word on the field", async () => {
    shop.answers['POST /redeem/preview'] = refusal('参数有误', { other: '', code: '格式不对' })
    const onSubmit = vi.fn()
    await shop.show(() => h('div', { onSubmit }, h(PaymentDialog, { kind: 'membership', clubId: 1, inline })))
    const input = document.querySelector<HTMLInputElement>('[aria-label=会员兑换码]')!
    input.value = 'X'
    input.dispatchEvent(new Event('input'))
    // Vue ignores an event in the same millisecond in which its listener was added.
    await pass(1)
    input.form!.dispatchEvent(new Event('submit', { bubbles: true }))
    await pass()
    expect(text()).toContain('格式不对')
    expect(document.activeElement).toBe(input)
    expect(onSubmit).not.toHaveBeenCalled()
  })
})
