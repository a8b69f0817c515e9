import { DOMWrapper } from '@vue/test-utils'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { featureFlags, refreshResources, resetAccountData } from '../../core/data'
import { cachedRef } from '../../core/resources'
import { control, press, text } from '../../login/as-user.fixture'
import { held, ME, refusal, serviceRow, settle, show, signIn, use } from '../social/social.fixture'
import { usePlayerDialogModel } from './player-model'
import PlayerDialog from './PlayerDialog.vue'

const page = new DOMWrapper(document.body)
const medal = (medal_id: number, name: string) => ({ medal_id, name })
const card = (fields = {}, id = 2) => ({
  player: { id, nickname: '阿橘', passport_id: '887', host_rating: 4.5, host_rating_count: 3 },
  totals: { exp: 179, minutes: 119, rooms_played: 4 },
  medal_displays: [medal(1, '旧名'), medal(2, '老炮'), medal(1, '常客')],
  blocked: false,
  ...fields,
})
const texts = (selector: string) => page.findAll(selector).map((element) => element.text())
const fakeTimers = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

async function open(answer: object = card(), userId = 2, more = {}) {
  const signedIn = await signIn({ [`GET /players/${userId}`]: answer, ...more })
  return { ...signedIn, ...(await show(PlayerDialog, { userId })) }
}
async function click(name: string) {
  await press(name)
  await settle()
}

afterEach(() => {
  vi.useRealTimers()
  featureFlags.reputation = false
})

test('shows totals and each medal once; without reputation no ratings are fetched', async () => {
  const { sent } = await open()
  expect([texts('.totals dd'), texts('.medal-badge')]).toEqual([
    ['2', '1 小时', '4'],
    ['常客', '老炮'],
  ])
  expect([texts('.reputation'), sent('GET /players/2/ratings')]).toEqual([[], []])
})

test.each([
  [{ summary: { average: 4.9, total: 7 }, items: Array(7).fill({ score: 9 }) }, '房主口碑 4.9 分（7 条）', 5],
  [{ summary: { average: 0, total: 0 } }, '还没有人评价过他开的房', 0],
  [refusal('坏了'), '房主口碑 4.5 分（3 条）', 0],
])('ratings %#', async (ratings, line, rows) => {
  featureFlags.reputation = true
  await open(card(), 2, { 'GET /players/2/ratings': ratings })
  expect([texts('.reputation'), texts('.stars')]).toEqual([[line], Array(rows).fill('★★★★★')])
})

test('a slow card shows its skeleton after 220 ms, and a failed one why', async () => {
  fakeTimers()
  const slow = held()
  await open(slow.answer)
  await vi.advanceTimersByTimeAsync(219)
  expect(page.find('dialog').exists()).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect(page.find('[aria-busy="true"] [aria-label="加载中"]').exists()).toBe(true)
  await slow.release(refusal('找不到这位玩家')())
  expect(page.get('dialog').text()).toBe('找不到这位玩家重试')
})

test.each([
  ['the own', card({}, ME), ME, 1, []],
  ['a blocked', card({ blocked: true }), 2, 1, ['移出黑名单']],
  ['a stranger’s', card(), 2, 0, ['加好友', '加入黑名单']],
  ['for a steward a stranger’s', card(), 2, 1, ['加好友', '管家聊天', '加入黑名单']],
  ['for a steward of two clubs a stranger’s', card(), 2, 2, ['加好友', '管家聊天，选择俱乐部', '加入黑名单']],
])('%s card offers its actions', async (_case, answer, userId, clubs, actions) => {
  const { account } = await open(answer, userId)
  account.stewardClubs = Array.from({ length: clubs }, (_, id) => ({ id }))
  await settle()
  const names = page
    .findAll('footer button')
    .map((button) => button.attributes('aria-label') ?? button.text())
  expect(names).toEqual(actions)
})

test('已复制 stays for two seconds after the last copy', async () => {
  const { machine } = await open()
  fakeTimers()
  for (let copies = 0; copies < 2; copies += 1) {
    control('通行证 ID 887，点击复制').click()
    await vi.advanceTimersByTimeAsync(1999)
  }
  expect([machine.app.copyText.mock.lastCall, texts('.copied')]).toEqual([['887'], ['已复制']])
  await vi.advanceTimersByTimeAsync(1)
  expect(texts('.copied')).toEqual([''])
})

test('a note that was refused stays for another try', async () => {
  const { server, sent } = await open(card(), 2, { 'POST /friends/requests': refusal('太频繁了') })
  await click('加好友')
  expect(document.activeElement).toBe(page.get('input').element)
  await page.get('input').setValue(' 一起玩 ')
  await click('发送')
  expect(texts('[role="alert"]')).toEqual(['太频繁了'])
  server['POST /friends/requests'] = {}
  await click('发送')
  expect(sent('POST /friends/requests')[1]!.body).toEqual({ user_id: 2, message: '一起玩', source: 'room' })
  expect([texts('.friend-action'), texts('[role="alert"]')]).toEqual([['申请已发出'], []])
  expect(document.activeElement).toBe(page.get('.content').element)
})

describe('the confirmation of a block', () => {
  test('never unblocks, although the first try got through and only its reply was lost', async () => {
    const { server, sent } = await open(card(), 2, { 'POST /me/blocks': refusal('网络断了') })
    await click('加入黑名单')
    await click('加入黑名单')
    expect(text()).toContain('网络断了')
    server['GET /players/2'] = card({ blocked: true })
    await refreshResources(['player-card'])
    await settle()
    await click('加入黑名单')
    expect([sent('DELETE /me/blocks/2'), texts('footer button')]).toEqual([[], ['移出黑名单']])
  })

  test('reports no success without a card', async () => {
    await signIn({ 'GET /players/2': held().answer })
    const { model } = await use(() => usePlayerDialogModel({ userId: 2 }))
    model.confirmBlock = true
    await expect(model.toggleBlock()).rejects.toThrow('操作失败')
  })
})

test('a player whose unblocking was refused after the card had moved on is still blocked', async () => {
  const reply = held()
  const { wrapper } = await open(card({ blocked: true }), 2, {
    'DELETE /me/blocks/2': reply.answer,
    'GET /players/3': card({}, 3),
  })
  await click('移出黑名单')
  await wrapper.setProps({ userId: 3 })
  await reply.release(refusal('太频繁了')())
  expect(cachedRef('player-card', [2]).value?.blocked).toBe(true)
})

test.each([
  ['opens', 1],
  ['opens nothing after a change of account', 0],
])('管家聊天 %s', async (_case, times) => {
  const opening = held()
  const { account, machine, wrapper } = await open(card(), 2, {
    'POST /conversations/club-service/7': opening.answer,
  })
  account.stewardClubs = [{ id: 7, name: '萤火' }]
  await settle()
  await click('管家聊天')
  if (!times) resetAccountData()
  await opening.release({ id: 6, conversation_summary: serviceRow(6, 2) })
  expect(machine.social.open.mock.calls.flat()).toMatchObject(
    Array(times).fill({ conversationId: 6, conversationKind: 'club_service', focusComposer: true }),
  )
  expect(wrapper.emitted('close') ?? []).toHaveLength(times)
})
