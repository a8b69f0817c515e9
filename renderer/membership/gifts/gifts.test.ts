import { beforeEach, describe, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import {
  appRouter,
  at,
  control,
  DAY,
  held,
  pass,
  pick,
  press,
  recorded,
  refusal,
  text,
  useShop,
} from '../shop.fixture'
import GiftCodesDialog from './GiftCodesDialog.vue'
import GiftCodeUseDialog from './GiftCodeUseDialog.vue'
import { beginGiftCodeRedemption, pendingGiftCodeRedemption } from './pending-redemption'

const shop = useShop()

const batches = Array.from({ length: 45 }, (_, index) => ({
  id: index + 1,
  order_no: `N${index + 1}`,
  quantity: 10,
  days: 30,
  max_price_cents: 2000,
  created_at: at(0),
  valid_count: 5,
  used_count: 3,
}))
const codes = [
  { id: 1, code: 'GIFT-LATE', status: 'valid', expires_at: at(0) },
  { id: 2, code: 'GIFT-GOOD', status: 'valid', expires_at: at(DAY) },
  { id: 3, code: 'GIFT-EVER', status: 'valid', expires_at: null },
  { id: 4, code: 'GIFT-USED', status: 'used', expires_at: at(-DAY) },
]
const anyClub = {
  kind: 'membership',
  value: 30,
  needs_club: true,
  max_price_cents: 2000,
  clubs: [
    { id: 1, name: '甲', price_cents: 1000, eligible: true },
    { id: 2, name: '乙', price_cents: 2500, eligible: false },
    { id: 3, name: '丙', price_cents: 1000, eligible: true },
  ],
}

beforeEach(() => {
  shop.answers['GET /gift-codes'] = (_body, query) => {
    const page = Number(query.get('page'))
    return { items: batches.slice(page * 20 - 20, page * 20), total: batches.length, page, page_size: 20 }
  }
  shop.answers['GET /gift-codes/44'] = () => ({ codes })
  shop.answers['POST /redeem/preview'] = () => anyClub
})

describe('the codes that were bought', () => {
  const rows = () => [...document.querySelectorAll<HTMLElement>('li > button')]

  test("open at an order's batch, where only what can be used is copied", async () => {
    await shop.show(GiftCodesDialog, { orderNo: 'N44' })
    expect(text()).toMatch(/未使用 2 · 已兑换 1 · 已过期 1 .*长期有效.*已注销的玩家 兑到了「已关闭的俱乐部」/)
    expect(recorded()).not.toContain('GIFT-')
    expect(() => control('复制兑换码 GIFT-LATE')).toThrow('Nothing is called')
    await press('复制全部未使用')
    expect(shop.app.copyText.mock.calls).toEqual([['GIFT-GOOD\nGIFT-EVER']])
    expect(text()).toContain('已复制 2 个')
    await pass(2000)

    shop.app.copyText.mockRejectedValue(new Error('no'))
    await press('复制全部未使用')
    expect(text()).toMatch(/复制全部未使用.*复制失败/)
    await pass(DAY)
    expect(text()).toContain('未使用 1 · 已兑换 1 · 已过期 2')

    await press('返回批次列表')
    expect(rows()).toHaveLength(20)
    expect(text()).toContain('未使用 / 已兑 3 / 失效 2')
  })

  test.each(['GET /gift-codes', 'GET /gift-codes/44'])(
    'are asked for again after %s failed',
    async (route) => {
      shop.answers[route] = vi.fn(shop.answers[route]!).mockImplementationOnce(refusal('读不到'))
      await shop.show(GiftCodesDialog, { orderNo: 'N44' })
      expect(text()).toContain('读不到')
      await press('重试')
      expect(text()).toContain('GIFT-GOOD')
    },
  )

  test('are listed once each although the list has shifted', async () => {
    await shop.show(GiftCodesDialog)
    shop.answers['GET /gift-codes'] = () => ({
      items: batches.slice(19, 39),
      total: 46,
      page: 2,
      page_size: 20,
    })
    await press('加载更多')
    expect(rows()).toHaveLength(39)
  })

  test("never show one batch's codes in another; Escape goes back first", async () => {
    const [first, onClose] = [held(), vi.fn()]
    Object.assign(shop.answers, {
      'GET /gift-codes/1': first.answer,
      'GET /gift-codes/2': () => ({ codes: [] }),
    })
    await shop.show(GiftCodesDialog, { onClose })
    rows()[0]!.click()
    await pass()
    document.querySelector('dialog')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
    await pass()
    rows()[1]!.click()
    await first.give({ codes })
    expect(text()).not.toContain('GIFT-')
    expect(onClose).not.toHaveBeenCalled()
  })
})

describe('choosing the club', () => {
  test("takes the order's first usable code to a club that can be had", async () => {
    shop.hold({ club_id: 3, banned_at: at(0) })
    const onChoose = vi.fn()
    await shop.show(GiftCodeUseDialog, { orderNo: 'N44', onChoose })
    const radios = [...document.querySelectorAll<HTMLInputElement>('[type=radio]')]
    expect(radios.map(({ disabled }) => disabled)).toEqual([false, true, true])
    expect(control('前往兑换').disabled).toBe(true)
    await pick('甲')
    await press('前往兑换')
    expect(onChoose.mock.calls).toEqual([[{ clubId: 1, code: 'GIFT-GOOD' }]])
  })

  test.each([
    [{ orderNo: 'N99' }, anyClub, '暂未找到本单的兑换码，请重试', 3],
    [{ orderNo: 'N44', code: 'X' }, { kind: 'ticket' }, '此兑换码不能用于兑换会员', 0],
    [{ code: 'X' }, { ...anyClub, clubs: [anyClub.clubs[1]] }, '当前没有可兑换的俱乐部', 0],
    [
      { code: 'X' },
      { ...anyClub, needs_club: false, club_id: 9, club_name: '丁' },
      /丁尚未开通会员\s*返回/,
      0,
    ],
    [{ code: ' ' }, anyClub, '暂无可用兑换码', 0],
  ])('%j, case %#', async (props, preview, said, pages) => {
    shop.answers['POST /redeem/preview'] = () => preview
    await shop.show(GiftCodeUseDialog, props)
    expect(text()).toMatch(said)
    expect(shop.sent('GET /gift-codes')).toHaveLength(pages)
  })

  test("drops an earlier code's preview", async () => {
    const [code, earlier] = [ref('OLD'), held()]
    shop.answers['POST /redeem/preview'] = (body) => (body.code === 'OLD' ? earlier.answer() : anyClub)
    await shop.show(GiftCodeUseDialog, () => ({ code: code.value }))
    code.value = 'NEW'
    await pass()
    await earlier.give({ ...anyClub, value: 7 })
    expect(text()).toContain('兑换 30 天会员')
  })
})

test("a code waits on its club's page, until the user leaves it or the account goes", async () => {
  const router = appRouter()
  const target = { clubId: 1, code: 'A' }
  await beginGiftCodeRedemption(router, target)

  const allow = router.beforeEach(() => false)
  await expect(beginGiftCodeRedemption(router, { clubId: 2, code: 'B' })).rejects.toThrow(
    '未能打开目标俱乐部，请重试',
  )
  expect(pendingGiftCodeRedemption.value).toEqual(target)
  allow()

  await router.push('/')
  expect(pendingGiftCodeRedemption.value).toBeNull()
  await beginGiftCodeRedemption(router, target)
  await shop.switchAccount()
  expect(pendingGiftCodeRedemption.value).toBeNull()
})
