import { randomUUID } from 'node:crypto'
import type {
  ChatMessage,
  ConversationListResult,
  MessageHistoryPage,
  ServiceInboxReply,
} from '@vostrala/api/records/chat'
import { afterEach, expect, test, vi } from 'vitest'
import { connect, enter } from '../../client'
import { startPlatform, teammates, type Platform } from '../../index'
import { drawPng } from '../../pictures/png'
import { MINUTE } from '../../world/clock'
import { FIRST_CLUB } from '../../world/clubs'

let platform: Platform
afterEach(() => {
  vi.useRealTimers()
  return platform.stop()
})

async function start(lively = false) {
  platform = await startPlatform({ lively })
  const [account] = platform.accounts
  const entered = await enter(platform, account!)
  const { chat } = platform.controls
  const teammate = teammates[10]!.userId
  return { ...entered, chat, me: account!.userId, teammate, id: chat.direct(account!.userId, teammate) }
}

test.each([
  ['limit=2', [9, 10]],
  ['after_seq=0&limit=2', [1, 2]],
  ['after_seq=7', [8, 9, 10]],
  ['before_seq=5&limit=2', [3, 4]],
])('history with %s', async (query, seqs) => {
  const { call, chat, id, teammate } = await start()
  chat.fill(id, 10, teammate)
  const { body } = await call<MessageHistoryPage>(`GET /conversations/${id}/messages?${query}`)
  expect(body.items.map(({ seq }) => seq)).toEqual(seqs)
})

test('a send whose answer was lost is stored once', async () => {
  const { call, chat, id, me } = await start()
  const message = { body: '到了吗', client_msg_id: randomUUID() }
  chat.loseAnswers(me)
  expect((await call(`POST /conversations/${id}/messages`, message)).status).toBe(502)
  expect((await call(`POST /conversations/${id}/messages`, message)).status).toBe(200)
  expect(chat.messages(id)).toHaveLength(1)
})

test('a picture can be sent only once its processing has ended well', async () => {
  const { call, chat, id, token, onlineId } = await start()
  async function upload() {
    const body = new FormData()
    body.set('file', new File([new Uint8Array(drawPng('x', 30, 20))], 'x.png', { type: 'image/png' }))
    body.set('upload_request_id', 'one')
    const headers = { Authorization: `Bearer ${token}`, 'X-Client-Online': onlineId }
    const address = `http://127.0.0.1:${platform.port}/api/v1/conversations/${id}/images`
    const picture = await (await fetch(address, { method: 'POST', headers, body })).json()
    const message = { kind: 'image', image_id: picture.id, client_msg_id: randomUUID() }
    return [
      picture.status,
      (await call<ChatMessage>(`POST /conversations/${id}/messages`, message)).body.image,
    ]
  }
  chat.judgeNextPicture('review')
  expect(await upload()).toEqual(['processing', undefined])
  expect(await upload()).toEqual(['review', undefined])
  expect(await upload()).toEqual(['ready', { width: 30, height: 20 }])
})

test('a message is revoked by its sender, within two minutes', async () => {
  const { chat, id, me, teammate } = await start()
  const [first, second] = [chat.say(me, id, '一'), chat.say(me, id, '二')]
  expect(() => chat.revoke(teammate, first.id)).toThrow('自己')
  chat.revoke(me, first.id)
  expect(chat.messages(id)[0]).toMatchObject({ body: '', revoked_at: expect.any(String) })
  platform.controls.jumpClock(2 * MINUTE + 1)
  expect(() => chat.revoke(me, second.id)).toThrow('两分钟')
})

test("staff resolve a question without changing the member's own settings", async () => {
  const member = await start()
  const { chat, me, call } = member
  const id = chat.ofService(FIRST_CLUB, me)
  const staff = await enter(platform, platform.accounts[3]!)
  await call(`PATCH /conversations/${id}`, { muted: true })
  chat.say(me, id, '在吗')
  expect(chat.row(id, me).service_pending).toBe(true)
  const socket = connect(platform, member)
  await expect.poll(() => socket.of('ctl.ready')).toHaveLength(1)
  await staff.call(`POST /conversations/${id}/resolve`)
  await expect
    .poll(() => socket.of('push.conv.settings'))
    .toMatchObject([{ muted: true, service_pending: false }])
})

test("the steward's search gives the club's members page by page", async () => {
  await start()
  const staff = await enter(platform, platform.accounts[3]!)
  async function search(page: number, size: number) {
    const query = `keyword=不&include_members=true&page=${page}&page_size=${size}`
    return (await staff.call<ServiceInboxReply>(`GET /clubs/${FIRST_CLUB}/service-conversations?${query}`))
      .body
  }
  const { members } = await search(1, 20)
  expect(members!.length).toBeGreaterThan(1)
  expect(await search(2, 1)).toMatchObject({ members: [members![1]], member_total: members!.length })
})

test('an opened conversation comes with the next list, with the names that it needs', async () => {
  const { call } = await start()
  const { cursor } = (await call<ConversationListResult>('GET /conversations')).body
  const peer = teammates[12]!.userId
  await call('POST /conversations/direct', { user_id: peer })
  const { body } = await call(`GET /conversations?since=${cursor}`)
  expect(body).toMatchObject({ items: [{ peer_user_id: peer }], people: [{ user_id: peer }] })
})

test.each([
  [true, 2],
  [false, 1],
])('with lively %s a teammate and the steward each leave %i messages', async (lively, count) => {
  const { chat, id, me } = await start(lively)
  const service = chat.ofService(FIRST_CLUB + 1, me)
  vi.useFakeTimers()
  chat.say(me, id, '在吗')
  chat.say(me, service, '连不上')
  vi.advanceTimersByTime(MINUTE)
  expect([chat.messages(id).length, chat.messages(service).length]).toEqual([count, count])
})
