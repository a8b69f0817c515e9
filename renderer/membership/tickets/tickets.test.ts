import type { TicketBatch } from '@vostrala/api/records/commerce'
import { describe, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { featureFlags, refreshResources } from '../../core/data'
import PaymentDialog from '../payment/PaymentDialog.vue'
import {
  at,
  control,
  DAY,
  delayAnswers,
  lostReply,
  never,
  order,
  pass,
  press,
  refusal,
  startAgain,
  text,
  useShop,
} from '../shop.fixture'
import { useTicketRedemption, type TicketRedemption } from './ticket-redemption'
import { batchRow } from './ticket-texts'
import TicketAccount from './TicketAccount.vue'
import TicketRedemptionDialog from './TicketRedemptionDialog.vue'

const shop = useShop()

describe('redeeming', () => {
  async function start() {
    const [club, quantity] = [ref<number | null>(1), ref<number | string>(1)]
    const on = { redeemed: vi.fn(), unavailable: vi.fn() }
    let tickets!: TicketRedemption
    const dialog = await shop.show({
      setup() {
        tickets = useTicketRedemption(() => club.value, quantity, on)
        return () => null
      },
    })
    return { dialog, club, quantity, tickets, ...on }
  }

  test.each([
    [200, 1],
    [201, 0],
    [1.5, 0],
    [0, 0],
    ['', 0],
  ])('%j of 250 tickets makes %i request', async (typed, requests) => {
    shop.answers['GET /me/ticket-status'] = () => ({ ticket_balance: 250 })
    const { quantity, tickets } = await start()
    quantity.value = typed
    await tickets.redeem()
    expect(shop.sent('POST /tickets/redeem')).toHaveLength(requests)
  })

  test('a retry is the same request, until anything changes', async () => {
    shop.answers['POST /tickets/redeem'] = never
    const { club, quantity, tickets } = await start()
    async function attempt() {
      void tickets.redeem()
      await pass(30_000)
    }
    await attempt()
    await attempt()
    expect(tickets.error).toContain('服务端没有及时响应')
    quantity.value = 2
    quantity.value = 1
    expect(tickets.error).toBe('')
    await attempt()
    club.value = 2
    await attempt()
    const ids = shop.sent('POST /tickets/redeem').map(({ request_id }) => request_id)
    expect(ids.map((id) => ids.indexOf(id))).toEqual([0, 0, 2, 3])
  })

  test('a new dialog sends a lost request once more, unless the account shows what it did', async () => {
    shop.answers['POST /tickets/redeem'] = lostReply
    async function redeemAnew() {
      const { dialog, tickets } = await start()
      await tickets.redeem()
      dialog.unmount()
      await pass()
    }
    await redeemAnew()
    await startAgain(shop)
    await redeemAnew()
    shop.hold({ club_id: 1, access_until: at(DAY) })
    await redeemAnew()
    const [first, second, third] = shop.sent('POST /tickets/redeem').map(({ request_id }) => request_id)
    expect([second === first, third === first]).toEqual([true, false])
  })

  test('the last tickets, spent just before the client ended, are not asked for as money', async () => {
    shop.answers['POST /tickets/redeem'] = never
    const { dialog, quantity, tickets } = await start()
    quantity.value = 3
    void tickets.redeem()
    dialog.unmount()
    await startAgain(shop)
    Object.assign(shop.answers, {
      'GET /me/ticket-status': () => ({ ticket_balance: 0 }),
      'POST /tickets/redeem': () => ({ access_until_after: at(3 * DAY) }),
    })
    const on = { onRedeemed: vi.fn(), onUnavailable: vi.fn() }
    await shop.show(TicketRedemptionDialog, { clubId: 1, clubName: '甲', ...on })
    expect(text()).toContain('上次兑换没有收到结果，请重试，不会重复使用日卡')
    await press('兑换并继续')
    expect([on.onRedeemed.mock.calls.length, on.onUnavailable.mock.calls.length]).toEqual([1, 0])
    const [first, second] = shop.sent('POST /tickets/redeem')
    expect(second).toEqual(first)
  })

  test('days that come another way don’t send a lost request once more', async () => {
    shop.answers['POST /tickets/redeem'] = lostReply
    const { tickets } = await start()
    await tickets.redeem()
    shop.hold({ club_id: 1, access_until: at(30 * DAY) })
    await pass()
    expect(shop.sent('POST /tickets/redeem')).toHaveLength(1)
  })

  test.each([
    ['ends once its tickets are gone', 1, [[{ accessUntil: at(30 * DAY), days: 2 }]]],
    ['is left to the user while too few are', 2, []],
  ])('a lost request for 2 of 3, after which days arrive, %s', async (_case, left, ended) => {
    shop.answers['POST /tickets/redeem'] = lostReply
    shop.tell({ club_id: 1, access_until: at(30 * DAY) })
    const { quantity, tickets, redeemed } = await start()
    quantity.value = 2
    await tickets.redeem()
    shop.answers['GET /me/ticket-status'] = () => ({ ticket_balance: left })
    await refreshResources(['ticket-status'])
    await pass()
    expect(redeemed.mock.calls).toEqual(ended)
    // The balance never shows fewer than the two tickets of the lost request, so that the user can send it again.
    expect([shop.sent('POST /tickets/redeem').length, tickets.balance]).toEqual([1, 2])
  })

  describe('the last tickets, when the request fails', () => {
    async function failWith(reply: () => unknown) {
      const started = await start()
      started.quantity.value = 3
      shop.answers['POST /tickets/redeem'] = vi
        .fn(() => ({ access_until_after: at(3 * DAY) }) as unknown)
        .mockImplementationOnce(reply)
      await started.tickets.redeem()
      shop.answers['GET /me/ticket-status'] = () => ({ ticket_balance: 0 })
      await refreshResources(['ticket-status'])
      await pass()
      return started
    }

    test.each([
      ['a lost reply can still be retried, and leads to no payment', lostReply, true],
      ['a refusal leaves the true balance', refusal('可用日卡不足'), false],
    ])('%s', async (_case, reply, canRedeem) => {
      const { tickets, unavailable } = await failWith(reply)
      await tickets.checkBalance()
      expect([tickets.canRedeem, unavailable.mock.calls.length === 0]).toEqual([canRedeem, canRedeem])
      expect(shop.sent('POST /tickets/redeem')).toHaveLength(1)
    })
  })

  test('happens once, and succeeds though answers take 12 s and /me stalls', async () => {
    shop.answers['GET /me'] = never
    delayAnswers(shop)
    const { tickets, redeemed } = await start()
    await pass(12_000)
    void tickets.redeem()
    void tickets.redeem()
    await pass(12_000)
    await pass(10_000)
    await tickets.redeem()
    expect(shop.sent('POST /tickets/redeem')).toHaveLength(1)
    expect(redeemed.mock.calls).toEqual([[{ accessUntil: at(3 * DAY), days: 1 }]])
  })

  test('asks nothing until the feature is on', async () => {
    featureFlags.ticket_usage = false
    const { tickets } = await start()
    expect([shop.sent('GET /me/ticket-status'), tickets.canRedeem]).toEqual([[], false])
    featureFlags.ticket_usage = true
    await pass()
    expect(tickets.canRedeem).toBe(true)
  })

  test('a balance that could not be read is not taken for none', async () => {
    shop.answers['GET /me/ticket-status'] = refusal('查不到')
    const onUnavailable = vi.fn()
    await shop.show(TicketRedemptionDialog, { clubId: 1, clubName: '甲', onUnavailable })
    expect(text()).toContain('查不到')
    expect(onUnavailable).not.toHaveBeenCalled()
    shop.answers['GET /me/ticket-status'] = () => ({ ticket_balance: 0 })
    await press('重试查询')
    expect(onUnavailable).toHaveBeenCalledOnce()
  })
})

describe('the account', () => {
  const batch = (fields: Partial<TicketBatch> = {}): TicketBatch => ({
    id: 1,
    source: 'purchase',
    source_club_name: '',
    quantity: 5,
    remaining: 5,
    expires_at: '',
    ...fields,
  })

  test.each([
    [{}, /^平台 · 购买 永久有效$/],
    [{ source: 'novel', source_club_name: '甲', remaining: 0 }, /^甲 · novel 永久有效 · 已用完或已收回$/],
    [{ remaining: 0, expires_at: at(0) }, /兑换截止：.+ · 已过期$/],
  ])('tells of the batch %j', (fields, said) => {
    const { title, details } = batchRow(batch(fields))
    expect(`${title} ${details.join()}`).toMatch(said)
  })

  test('pages each list by itself, and keeps the way back from a page that fails', async () => {
    shop.answers['GET /tickets'] = () => ({ items: [{ id: 1, delta: 5, created_at: at(0) }], total: 10 })
    shop.answers['GET /tickets/batches'] = (_body, query) =>
      query.get('page') === '1' ? { items: [batch()], total: 11, balance: 5 } : refusal('翻不动')()
    await shop.show(TicketAccount)
    expect(text()).toMatch(/可用日卡5 张.*日卡变动\+5 张/)
    expect(() => control('下一页历史')).toThrow('Nothing is called')
    await press('下一页库存')
    expect(text()).toContain('翻不动')
    expect([control('上一页库存').disabled, control('下一页库存').disabled]).toEqual([false, true])
  })

  test('shows a purchase at once', async () => {
    let balance = 3
    shop.answers['GET /tickets/batches'] = () => ({ items: [], total: 0, balance })
    await shop.show(TicketAccount)
    await shop.show(PaymentDialog, { kind: 'ticket' })
    await press('去支付 ¥1.10')
    balance = 9
    shop.answers['GET /orders/N1'] = order('paid')
    await pass(2000)
    expect(text()).toMatch(/可用日卡9 张.*当前有 9 张/)
  })
})
