import { randomUUID } from 'node:crypto'
import { request } from 'node:http'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { connect, enter } from './client'
import { startPlatform, type DemoAccount, type Platform } from './index'

let platform: Platform
let log: string[]

beforeEach(async () => {
  log = []
  platform = await startPlatform({ log: (line) => log.push(line) })
})
afterEach(() => platform.stop())

const first = () => platform.accounts[0] as DemoAccount

test('trouble is ordered for the next call of a route only', async () => {
  const { call } = await enter(platform, first())
  const { next, requests } = platform.controls
  next.fail('GET /me', { status: 503, code: 'busy', headers: { 'Retry-After': '30' } })
  const failed = await call('GET /me')
  expect(failed).toMatchObject({ status: 503, body: { error: { code: 'busy' } } })
  expect(failed.headers.get('retry-after')).toBe('30')
  expect((await call('GET /me')).status).toBe(200)

  next.hang('POST /rooms/{id}/leave')
  const hanging = vi.fn()
  const call2 = call('POST /rooms/2001/leave', {}).then(hanging)
  await expect.poll(() => requests.at(-1)).toMatchObject({ path: '/rooms/2001/leave', status: 0 })
  expect((await call('GET /me')).status).toBe(200)
  expect(hanging).not.toHaveBeenCalled()
  next.clear()
  await call2
  expect(hanging).toHaveBeenCalledOnce()
})

test.each([
  // Whether the sender has an answer, and whether the message is stored: during the fault, then after its end.
  ['hang', [false, false], [true, true]],
  ['drop', [false, false], [false, false]],
  ['holdReply', [false, true], [true, true]],
  ['loseReply', [false, true], [false, true]],
  ['fail', [true, false], [true, false]],
] as const)('%s means the same for a call and for a frame of the socket', async (kind, before, after) => {
  const entered = await enter(platform, first())
  const { next, chat } = platform.controls
  const id = chat.direct(first().userId, platform.accounts[1]!.userId)
  const socket = connect(platform, entered)
  await expect.poll(() => socket.of('ctl.ready')).toHaveLength(1)
  const answers = new Set<string>()
  const stateOf = (body: string) => [
    answers.has(body),
    chat.messages(id).some((message) => message.body === body),
  ]
  for (const route of ['POST /conversations/*', 'act.message.send']) {
    if (kind === 'fail') next.fail(route, { status: 503 })
    else next[kind](route)
  }

  const message = (body: string) => ({ conversation_id: id, body, client_msg_id: randomUUID() })
  const unanswered = () => {}
  void entered
    .call(`POST /conversations/${id}/messages`, message('call'))
    .then(() => answers.add('call'), unanswered)
  socket.send('act.message.send', message('frame'), 'frame')
  // Both messages were sent before these requests. When these are answered, the platform has seen both.
  const afterBoth = async (ping: string) => {
    await entered.call('GET /me')
    socket.send('ctl.ping', {}, ping)
    await expect.poll(() => socket.of('ctl.pong').map((frame) => frame.id)).toContain(ping)
    for (const { id: answered } of socket.of('resp')) answers.add(String(answered))
  }
  await afterBoth('1')
  await expect.poll(() => [stateOf('call'), stateOf('frame')]).toEqual([before, before])
  next.clear()
  await afterBoth('2')
  await expect.poll(() => [stateOf('call'), stateOf('frame')]).toEqual([after, after])
})

test('a silent server: sockets that are open carry nothing, new ones get no welcome, and later all arrives', async () => {
  const entered = await enter(platform, first())
  const { controls } = platform
  const reminded = { type: 'push.event.reminder' } as const
  const old = connect(platform, entered)
  await expect.poll(() => old.of('ctl.ready')).toHaveLength(1)
  controls.stallSockets()
  controls.next.hang('ctl.auth')
  controls.push(first().userId, reminded)
  old.send('ctl.ping', {})
  const unwelcome = connect(platform, entered)
  const late = connect(platform, entered)
  await expect.poll(() => late.of('ctl.ready').length + unwelcome.of('ctl.ready').length).toBe(1)
  controls.push(first().userId, reminded)
  await expect.poll(() => late.of(reminded.type).length + unwelcome.of(reminded.type).length).toBe(1)
  expect([old.of('ctl.pong'), old.of(reminded.type)]).toEqual([[], []])

  controls.next.clear()
  controls.flow()
  await expect.poll(() => [old.of('ctl.pong').length, old.of(reminded.type).length]).toEqual([1, 2])
  await expect.poll(() => late.of('ctl.ready').length + unwelcome.of('ctl.ready').length).toBe(2)
})

test('while the platform is down nothing answers; afterwards it does at the same address', async () => {
  const entered = await enter(platform, first())
  const socket = connect(platform, entered)
  await expect.poll(() => socket.of('ctl.ready')).toHaveLength(1)
  platform.controls.down()
  expect((await socket.closed).code).toBe(1006)
  await expect(entered.call('GET /me')).rejects.toThrow('fetch failed')
  platform.controls.up()
  expect((await entered.call('GET /me')).status).toBe(200)
})

test('unknown paths answer emptily and are told once', async () => {
  const { call } = await enter(platform, first())
  expect((await call('GET /nothing/1')).body).toEqual({ items: [] })
  expect((await call('GET /nothing/2')).body).toEqual({ items: [] })
  expect((await call('POST /nothing', {})).body).toEqual({})
  expect(log).toEqual(['no answer yet for GET /nothing/{id}', 'no answer yet for POST /nothing'])
})

/** Requests a page under another host name. `fetch` can't set the `Host` header. */
function visit(host: string, method: string, path: string) {
  return new Promise<{ status: number; location: string; text: string }>((resolve, reject) => {
    const headers = { Host: host }
    request({ host: '127.0.0.1', port: platform.port, method, path, headers }, (response) => {
      let text = ''
      response.on('data', (chunk) => (text += chunk))
      response.on('end', () => {
        resolve({ status: response.statusCode ?? 0, location: response.headers.location ?? '', text })
      })
    })
      .on('error', reject)
      .end()
  })
}

test('paying at the gateway leads back to the receipt and turns into membership', async () => {
  const { call } = await enter(platform, first())
  const created = await call<{ order: { order_no: string }; pay: { redirect_url: string } }>('POST /orders', {
    kind: 'membership',
    club_id: 15,
    quantity: 1,
    gateway: 'alipay',
    account_code: 'alipay-main',
  })
  const { order, pay } = created.body
  const checkout = new URL(pay.redirect_url)
  const page = await visit(checkout.host, 'GET', checkout.pathname + checkout.search)
  const action = /action="([^"]+)"/.exec(page.text)?.[1]?.replaceAll('&amp;', '&') ?? ''
  const paid = await visit(checkout.host, 'POST', action)

  const back = new URL(checkout.searchParams.get('return_url') ?? '')
  expect(back.pathname).toMatch(/^\/api\/v1\/pay\/return\/alipay\/[a-z][a-z\d-]{0,47}$/)
  expect(back.searchParams.get('receipt')).toMatch(/^[\w-]{43}$/)
  expect(paid.status).toBe(303)
  expect(paid.location).toContain(back.href)
  expect((await call(`GET /orders/${order.order_no}`)).body).toMatchObject({ order: { status: 'paid' } })
  const me = await call<{ clubs: { id: number; subscribed: boolean }[] }>('GET /me')
  expect(me.body.clubs.find((club) => club.id === 15)).toMatchObject({ subscribed: true })
})
