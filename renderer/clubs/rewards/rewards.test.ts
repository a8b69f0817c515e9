import { beforeEach, expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { at, DAY, held, never, pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { control, text } from '../../login/as-user.fixture'
import LoginMembershipRewardPrompt from './LoginMembershipRewardPrompt.vue'

/**
 * Vitest moves `vi.mock` above the imports, so the object its factory uses has to be hoisted as
 * well.
 */
const socket = vi.hoisted(() => ({ receive: (_frame: object) => {} }))
vi.mock('../../core/socket', () => ({
  onSocketMessage: (listener: typeof socket.receive) => {
    // Keeps the latest listener, so that a test can push a frame by calling `socket.receive`.
    socket.receive = listener
    return () => {}
  },
}))

const ROUTE = '/me/login-membership-rewards'
const membership = { id: 1, source: 'passphrase', title: '冬季口令', club_id: 7, days: 3 }
const ticket = { kind: 'daily', claim_day: '2026-01-30', title: '每日登录', club_id: null, quantity: 2 }
const prize = { id: 4, kind: 'content', title: '披风', club_id: 7, quantity: 1, expires_at: null }

const page = useServedPage([])
const component = { render: () => null }
const router = createRouter({
  history: createMemoryHistory(),
  routes: ['', 'clubs', 'profile'].map((name) => ({ path: `/${name}`, name, component })),
})

beforeEach(() => {
  // Matches every media query, including one that asks for reduced motion.
  window.matchMedia = (() => ({ matches: true })) as never
  HTMLElement.prototype.showPopover = () => {}
  Object.assign(page.answers, {
    [`POST ${ROUTE}/ack`]: () => ({}),
    'GET /clubs/7': () => ({ club: { id: 7, slug: 'firefly', name: '萤火', avatar_url: '' } }),
  })
})

/**
 * Replaces the answer for later requests only; what the prompt has already loaded stays as it is.
 */
const serve = (rewards: object) => (page.answers[`GET ${ROUTE}`] = () => rewards)

async function show() {
  await page.show(LoginMembershipRewardPrompt, {}, [router])
  await pass(500)
}
async function press(name: string) {
  control(name).click()
  await pass()
}

// The answer names the check-in prize first, but the dialogs come as membership, ticket, prize.
test('each gift is announced once, one after the other, and the last leads to where it can be used', async () => {
  serve({
    checkins: [prize],
    tickets: [{ ...ticket, expires_at: null }],
    items: [{ ...membership, access_until_after: at(3 * DAY) }],
  })
  await show()
  for (const words of ['口令福利已到账', '萤火', '+3 天会员', '会员有效期至 2026/2/2'])
    expect(text()).toContain(words)
  await press('知道了')
  for (const words of ['日卡已到账', '平台日卡', '+2 张日卡', '兑换期限 永久有效'])
    expect(text()).toContain(words)
  await press('查看日卡')
  expect(router.currentRoute.value.fullPath).toBe('/profile?tickets=1')
  for (const words of ['签到奖励已到账', '+1 份奖励', '发放状态 已发放']) expect(text()).toContain(words)
  await press('去俱乐部')
  expect(router.currentRoute.value.fullPath).toBe('/clubs?club=7')
  expect(document.querySelector('dialog')).toBeNull()
  // One request per gift, each with its own kind of key: an id for the membership and the prize,
  // kind plus day for the ticket.
  expect(page.sent(`POST ${ROUTE}/ack`)).toEqual([
    { ids: [1] },
    { tickets: [{ kind: 'daily', claim_day: '2026-01-30' }] },
    { checkin_ids: [4] },
  ])
})

test.each([
  ['refuses', refusal('稍后再试'), 0],
  ['says nothing', never, 5000],
])('a gift closes and leads on although the server %s, and stays away', async (_case, answer, wait) => {
  // Starts away from `/clubs`, so that the final route proves that the button has navigated.
  await router.push('/profile')
  serve({ items: [membership] })
  page.answers[`POST ${ROUTE}/ack`] = answer
  await show()
  await press('去俱乐部')
  await pass(wait)
  expect(document.querySelector('dialog')).toBeNull()
  expect(router.currentRoute.value.path).toBe('/clubs')
  // The server still lists the same membership, so the prompt itself has to remember that it was
  // closed.
  socket.receive({ type: 'push.membership' })
  await pass(500)
  expect(document.querySelector('dialog')).toBeNull()
})

test('the gift that is being read keeps its place when another comes, and is told as seen once', async () => {
  serve({ tickets: [{ ...ticket, expires_at: null }] })
  await show()
  // The new membership would normally come before the ticket, as in the first test, yet the open
  // ticket must not be replaced.
  serve({ items: [membership], tickets: [{ ...ticket, expires_at: null }] })
  socket.receive({ type: 'push.membership' })
  await pass(500)
  expect(text()).toContain('日卡已到账')
  const reply = held()
  page.answers[`POST ${ROUTE}/ack`] = reply.answer
  await press('知道了')
  // While the acknowledgement is held back, the button has this label. A second press must not
  // send another request.
  await press('正在确认…')
  await reply.give({})
  expect(page.sent(`POST ${ROUTE}/ack`)).toHaveLength(1)
  expect(text()).toContain('口令福利已到账')
})

test.each([
  [{ type: 'push.membership' }, true],
  [{ type: 'push.resources', domains: ['rooms', 'ticket-status'] }, true],
  [{ type: 'push.resources', domains: ['rooms'] }, false],
])('after %j a new gift shows: %s', async (frame, expected) => {
  serve({})
  await show()
  serve({ items: [membership] })
  // Resource pushes count only if their domains include one that concerns gifts: `ticket-status`
  // does, `rooms` alone doesn't.
  socket.receive(frame)
  await pass(500)
  expect(text().includes('口令福利已到账')).toBe(expected)
})

test('a gift waits for the dialog that the user is in', async () => {
  serve({ items: [membership] })
  const other = document.body.appendChild(document.createElement('dialog'))
  other.open = true
  await show()
  expect(text()).not.toContain('口令福利已到账')
  other.remove()
  // No frame is sent here: the prompt has to notice by itself that the other dialog is gone.
  await pass(500)
  expect(text()).toContain('口令福利已到账')
})
