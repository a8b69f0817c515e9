/*
 * Buys memberships, day tickets and gift codes through the client's window, and checks that each
 * payment leads to what was paid for, exactly once. The tests press buttons in the page, while
 * `controls` pays, fails requests or loses their replies; the platform's list of orders then shows
 * what really happened. One client and one buyer serve the whole file, so orders pile up and the
 * groups compare only those made since `ordersBefore`. `afterEach` lifts the scripted failures, so
 * that none reaches the next test.
 */
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates, type Controls, type DemoAccount } from '../dev/platform'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 180_000 })

let client: Client
let controls: Controls
let page: Page
/** The id of an account with a verified name, without day tickets and with an expired membership. */
let buyer: number

/** Uses a small window without animations: without a graphics card, each frame behind a dialog takes long. */
async function signIn(who: Client, account?: DemoAccount) {
  // The window is set up before the sign-in, so that the sign-in already benefits from it.
  const main = await who.page()
  await main.emulateMedia({ reducedMotion: 'reduce' })
  await main.setViewportSize({ width: 480, height: 760 })
  return who.signIn(account)
}

beforeAll(async () => {
  client = await startClient({ withHelper: true })
  controls = client.platform.controls
  const account = client.platform.accounts[1]!
  buyer = account.userId
  controls.commerce.endMemberships(buyer)
  page = await signIn(client, account)
  // Without this, the dialog that asks for a rating of the last room would cover the page.
  await page.addLocatorHandler(page.locator('button', { hasText: '下次再说' }), (later) => later.click())
})

// If the client failed to start, `client` is still undefined, and a plain call would hide the real
// error behind a second one.
afterAll(() => client?.stop())
afterEach(() => controls.next.clear())

/**
 * The default is evaluated at each call, so it finds the page that `beforeAll` assigns later.
 */
const go = (path: string, on = page) => on.evaluate((to) => void (location.hash = to), path)
/**
 * Of several buttons with the same name, the one furthest down in the document is pressed. With a
 * pattern, `exact` has no effect.
 */
const press = (name: string | RegExp, on = page) =>
  on.getByRole('button', { name, exact: true }).last().click()
const see = (text: string | RegExp, on = page) => on.getByText(text).first().waitFor()
const orders = () => controls.commerce.orders(buyer)
/**
 * Needs at least one order of the buyer.
 */
const lastOrder = () => orders().at(-1)!
/**
 * This is 1 while only the main window is open, so a higher count means that a payment window is
 * still there.
 */
const windows = async () => (await client.desktop.windows()).length

async function atGateway(button: string) {
  await see('请在支付宝收银台窗口完成支付')
  // The payment window is found by its order number. The message is awaited first, because
  // `lastOrder` would give an older order if the new one did not exist yet.
  await press(button, await client.page(lastOrder().order_no))
}

// The buyer has no valid membership and tries to join a room that demands one. `reachOffer` goes
// as far as the price, a test then pays in its own way, and `expectInRoom` checks that the payment
// has led into the room without another attempt to join.
describe('stopped at the lobby', () => {
  const title = '今晚开荒'
  let room: { id: number }
  let ordersBefore: number

  beforeAll(() => {
    room = controls.teammates.createRoom(teammates[0]!.userId, { title })
  })

  async function reachOffer() {
    // Counted before anything is ordered, so that `expectInRoom` can cut off the orders of earlier
    // tests.
    ordersBefore = orders().length
    await go('/lobby')
    await page.getByRole('article', { name: title }).getByRole('link', { name: '加入' }).click()
    await see(`加入野球场房间「${title}」需要任意一家俱乐部的有效会员`)
    await page.getByRole('combobox', { name: '开通或续期的俱乐部' }).click()
    await page.getByRole('option', { name: '周末开黑团' }).click()
    await see('¥12.00')
  }

  async function expectInRoom(statuses: string[]) {
    await page.waitForURL(`**/room/${room.id}`)
    // The address shows where the client believes the user is, and the platform confirms that the
    // seat is real.
    await expect.poll(() => controls.teammates.roomOf(buyer)).toBe(room.id)
    const made = orders().slice(ordersBefore)
    expect(made.map(({ status }) => status)).toEqual(statuses)
    // A payment window must have closed by the time the user is in the room.
    await expect.poll(windows).toBe(1)
  }

  // Leaves the room and ends the membership, so that the next test starts as this one did.
  afterEach(async () => {
    controls.next.clear()
    // A test that failed on the way never took a seat, so there may be nothing to leave.
    if (controls.teammates.roomOf(buyer)) controls.teammates.leave(buyer)
    controls.commerce.endMemberships(buyer)
    await go('/lobby')
    await page.reload()
    await page.getByRole('article', { name: title }).waitFor()
  })

  test.each(['付款后留在此页', '付款并返回'])(
    'money that arrives first, by "%s", leads into the room',
    async (button) => {
      await reachOffer()
      await press('去支付')
      await atGateway(button)
      await expectInRoom(['paid'])
    },
  )

  test('a return before the money shows the result page, and leads into the room all the same', async () => {
    await reachOffer()
    await press('去支付')
    await atGateway('不付款，直接返回')
    // The user is back while the order is still unpaid. The money arrives only after the result
    // page is open, so that page must not be the end of the way.
    await page.waitForURL('**/payment/result/*')
    controls.pay(lastOrder().order_no)
    await expectInRoom(['paid'])
  })

  test('a closed trade may be ordered again, and paid by QR code', async () => {
    await reachOffer()
    await press('去支付')
    await atGateway('关闭交易')
    await see('这笔支付没有完成，可以重新下单')
    await press('微信支付')
    await press('去支付')
    await page.getByRole('img', { name: '支付二维码' }).waitFor()
    await see('请使用微信扫码完成支付')
    controls.pay(lastOrder().order_no)
    // The closed trade stays closed and the second attempt makes an order of its own, hence two
    // entries.
    await expectInRoom(['closed', 'paid'])
  })

  test('an order that could not be cancelled is still followed, and no second one is offered', async () => {
    await reachOffer()
    await press('微信支付')
    await press('去支付')
    // Since cancelling has failed, the order can still be paid. Offering the payment again could
    // make the user pay twice, so the button must be absent, and the order must be followed even
    // after the dialog is closed.
    controls.next.fail('POST /orders/{orderNo}/cancel', { status: 500 })
    await press('放弃支付')
    await see('服务暂时不可用')
    expect(await page.getByRole('button', { name: '去支付' }).count()).toBe(0)
    await page.keyboard.press('Escape')
    controls.pay(lastOrder().order_no)
    await expectInRoom(['paid'])
  })

  test('a membership from elsewhere leads into the room, once no payment runs any more', async () => {
    await reachOffer()
    await press('微信支付')
    await press('去支付')
    await see('请使用微信扫码完成支付')
    // The wait is set up before the membership is granted, because the answer could otherwise
    // arrive unnoticed. Once it is there, the client knows of the membership but must stay with
    // the running payment until the user gives it up.
    const told = page.waitForResponse(/\/me$/)
    controls.commerce.grantMembership(buyer, FIRST_CLUB, 30)
    await told
    await press('放弃支付')
    await expectInRoom(['closed'])
  })

  test('the last day ticket leads into the room although its reply is lost', async () => {
    controls.commerce.grantTickets(buyer, 1)
    await reachOffer()
    await see('1 张可用')
    expect(await findFlaws(page)).toEqual([])
    // The platform takes the ticket, but the client never hears of it. As this was the only
    // ticket, trying again can't succeed by spending another. No money is involved, so the list of
    // new orders must be empty.
    controls.next.loseReply('POST /tickets/redeem')
    await press('兑换并加入')
    await expectInRoom([])
  })
})

test('day tickets are bought, show in the account at once, and are charged once over a lost reply', async () => {
  await go('/profile')
  await press('我的日卡')
  await see(/共 \d+ 批/)
  await press('关闭日卡')

  await press('购买日卡')
  await page.getByLabel('数量（张）').fill('3')
  await press('测试支付')
  await press('去支付 ¥3.00')
  await see('这是测试支付，不会扣款')
  // A test payment opens no window and shows no code to scan, so the main window is the only one.
  expect([await windows(), await page.getByRole('img', { name: '支付二维码' }).count()]).toEqual([1, 0])
  await press('确认测试付款')
  await see('日卡已到账，当前有 3 张')
  await press('好的')
  await press('我的日卡')
  await see('3 / 3 张')
  expect(await findFlaws(page)).toEqual([])
  await press('关闭日卡')

  await press('订阅会员')
  await page.getByRole('radio', { name: /星港远征队/ }).check()
  expect(await findFlaws(page)).toEqual([])
  await press('继续')
  controls.next.loseReply('POST /tickets/redeem')
  await press('兑换并继续')
  await see('「星港远征队」会员期已延长 1 天')
  // Three tickets were bought and one was used: 3 - 1 = 2. If the repeated request had been
  // charged again, 1 would be left.
  expect(controls.commerce.ticketBalance(buyer)).toBe(2)
  await press('完成')
})

test('of two gift codes the buyer uses one, and a second account the other', async () => {
  await go('/profile')
  await press('购买兑换码')
  // Raises the number from one code to two, which makes 2 × ¥15 = ¥30.
  await press('＋')
  await press('微信支付')
  await press('去支付 ¥30.00')
  await see('等待支付完成')
  // The buyer has paid on the phone, and gives up before the client knows about the payment.
  controls.next.fail('GET /orders/{orderNo}', { status: 500 }, Infinity)
  controls.pay(lastOrder().order_no)
  await press('放弃支付')
  // The client can't learn of the payment by asking for the order, so it is the attempt to cancel
  // that brings the truth to light.
  await see('订单已支付，不能取消')
  controls.next.clear()
  await press('查看兑换码')
  await page
    .getByRole('button', { name: /^复制兑换码/ })
    .first()
    .click()
  expect(await findFlaws(page)).toEqual([])
  // Copying may finish after the click, so the clipboard is polled until a code is there and only
  // then read for use.
  await expect.poll(() => client.evaluate(({ clipboard }) => clipboard.readText())).toMatch(/^GIFT-/)
  const code = await client.evaluate(({ clipboard }) => clipboard.readText())

  await press('去使用')
  // A club whose monthly fee is higher than the value of the code can't be chosen.
  expect(await page.getByRole('radio', { name: /方块建造局.*月会费高于兑换码面值/ }).isDisabled()).toBe(true)
  await page.getByRole('radio', { name: /夜猫子俱乐部/ }).check()
  await press('前往兑换')
  await press('确认兑换')
  await see('会员期已延长 30 天')
  await press('好的')

  // The second client runs beside the first and sees the same platform, otherwise the buyer's code
  // would be unknown to it.
  const friend = await startClient({ beside: client })
  try {
    const theirs = await signIn(friend)
    await go('/profile', theirs)
    await press('订阅会员', theirs)
    await theirs.getByRole('radio', { name: /周末开黑团/ }).check()
    await press('继续', theirs)
    await press('直接充值', theirs)
    await theirs.getByLabel('会员兑换码').fill(code)
    await theirs.keyboard.press('Enter')
    await see('「周末开黑团」会员期已延长 30 天', theirs)
  } finally {
    // `afterAll` stops only the first client, so this one must be stopped here even if a step has
    // failed.
    await friend.stop()
  }

  await go('/profile')
  await press('我的兑换码')
  await press(/2 个 · 每个 30 天会员/)
  await see('小满不熬夜 兑到了「周末开黑团」')
  // The buyer used one code and the friend the other, so 0 are left and 2 are used.
  await see('未使用 0 · 已兑换 2')
})

describe('whatever becomes of a payment, its user hears the truth and pays once', () => {
  let ordersBefore: number
  // Reads the orders anew at each call and leaves out those of earlier tests.
  const statuses = () =>
    orders()
      .slice(ordersBefore)
      .map(({ status }) => status)
  const closed = (dialog: string) => page.getByRole('dialog', { name: dialog }).waitFor({ state: 'detached' })

  beforeEach(async () => {
    ordersBefore = orders().length
    await go('/profile')
    // Closes everything that an earlier test has left open.
    await page.reload()
  })

  async function orderTicket() {
    await press('微信支付')
    await press('去支付 ¥1.00')
  }

  test('day tickets: cancelled, ordered without an answer, given up without an answer and paid after all', async () => {
    await press('购买日卡')
    await orderTicket()
    await see('等待支付完成')
    await press('放弃支付')
    await closed('购买日卡')
    expect(statuses()).toEqual(['closed'])

    await press('购买日卡')
    // The platform makes this order, but the client gets no answer and shows an error. Ordering
    // again therefore makes a third order, the one that is paid in the end.
    controls.next.loseReply('POST /orders')
    await orderTicket()
    await page.getByRole('alert').waitFor()
    await orderTicket()
    await see('等待支付完成')

    // The first try to give up warns that the order can still be paid. The second one closes the
    // dialog although cancelling fails again, and the client must remember the order to report the
    // late payment.
    controls.next.fail('POST /orders/{orderNo}/cancel', { status: 500 }, Infinity)
    await press('放弃支付')
    await see(/订单还可以付款/)
    await press('放弃支付')
    await closed('购买日卡')
    const { order_no } = lastOrder()
    controls.pay(order_no)
    await press('购买日卡')
    await see(`之前的订单 ${order_no} 已支付到账`)
    // The second order stays `pending`: its answer was lost, so the user has never seen how to pay for it.
    expect(statuses()).toEqual(['closed', 'pending', 'paid'])
    expect(await findFlaws(page)).toEqual([])
    await press('取消')
  })

  test('gift codes, paid after the page was loaded anew', async () => {
    await press('购买兑换码')
    await press('微信支付')
    await press('去支付 ¥15.00')
    await see('等待支付完成')
    // The reload discards what the page holds in memory. The client must still recognise the order
    // when it is paid afterwards.
    await page.reload()
    controls.pay(lastOrder().order_no)
    await see(`订单 ${lastOrder().order_no} 已支付到账，无需再次付款`)
    expect(await findFlaws(page)).toEqual([])
    await press('查看')
    await see('购买权益已到账，可以继续使用。')
    expect(statuses()).toEqual(['paid'])
  })

  test('a membership, while a gathering of the user starts and the account fails', async () => {
    await press('订阅会员')
    await page.getByRole('radio', { name: /周末开黑团/ }).check()
    await press('继续')
    await press('直接充值')
    await press('微信支付')
    await press('去支付')
    await see('等待支付完成')
    // The invitation to the user's own room arrives in the middle of a payment. Entering is
    // refused until the payment has ended, and the notice must still be there afterwards.
    controls.push(buyer, { type: 'push.gathering.host', room_id: 7 })
    await press('进入房间')
    await see(/请先完成或放弃支付/)

    // The account can't be loaded any more, so the client can't show the new end date. It must
    // still report the payment as successful and say that the date follows later.
    controls.next.fail('GET /me', { status: 500 }, Infinity)
    controls.pay(lastOrder().order_no)
    await see('支付成功')
    await see('有效期同步后可在俱乐部查看。')
    await press('完成')
    await page.getByText('你的组局已开房', { exact: true }).waitFor()
    expect(statuses()).toEqual(['paid'])
  })
})
