import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { connect, enter } from './client'
import { startPlatform, type DemoAccount, type Platform } from './index'

type Entered = Awaited<ReturnType<typeof enter>>

let platform: Platform
let one: Entered
let other: Entered
let names: DemoAccount[]

beforeEach(async () => {
  platform = await startPlatform()
  names = platform.accounts
  one = await enter(platform, names[0] as DemoAccount)
  other = await enter(platform, names[1] as DemoAccount)
})
afterEach(() => platform.stop())

async function online(entered: Entered) {
  const socket = connect(platform, entered)
  await expect.poll(() => socket.of('ctl.ready')).toHaveLength(1)
  return socket
}

async function openRoom(part: Record<string, unknown> = {}) {
  const room = { title: '两个人的矿洞', game: '方块纪元', max_players: 8, ...part }
  const { body } = await one.call<{ id: number; code: string }>('POST /rooms', room)
  return body
}

test('a message sent over one socket reaches the other, once, however often it is sent', async () => {
  const [sender, receiver] = [await online(one), await online(other)]
  const opened = await one.call<{ id: number }>('POST /conversations/direct', { user_id: names[1]?.userId })
  const message = { conversation_id: opened.body.id, body: '上线了吗', client_msg_id: randomUUID() }
  sender.send('act.message.send', message, 'first')
  sender.send('act.message.send', message, 'again')

  await expect.poll(() => sender.of('resp')).toHaveLength(2)
  const [first, again] = sender.of('resp').map((frame) => (frame.payload as { id: number }).id)
  expect(first).toBe(again)
  // The frames of a socket keep their order: when this one has arrived, all earlier ones have, too.
  platform.controls.push(names[1]!.userId, { type: 'push.event.reminder' })
  await expect.poll(() => receiver.of('push.event.reminder')).toHaveLength(1)
  const arrived = receiver.of('push.message').map((frame) => (frame.message as { body: string }).body)
  expect(arrived).toEqual(['上线了吗'])

  const listed = await other.call<{ items: { id: number; unread: number }[]; cursor: string }>(
    'GET /conversations',
  )
  expect(listed.body.items.find((row) => row.id === opened.body.id)).toMatchObject({ last_body: '上线了吗' })
  const later = await other.call<{ items: unknown[] }>(`GET /conversations?since=${listed.body.cursor}`)
  expect(later.body.items).toEqual([])
})

test('two people meet in a room, and the room goes to whoever stays', async () => {
  const { id } = await openRoom()
  const socket = await online(one)
  const joined = await other.call(`POST /rooms/${id}/join`)
  expect(joined.body).toMatchObject({ notice: '', player_count: 2, host_user_id: names[0]?.userId })
  await expect.poll(() => socket.of('push.room.members')).toMatchObject([{ room_id: id, player_count: 2 }])

  const lease = await other.call(`POST /rooms/${id}/net/lease`, {})
  expect(lease.body).toMatchObject({ provider: 'zivevu', config: { network_name: `room-${id}` } })

  platform.controls.jumpClock(90 * 60_000)
  const left = await one.call(`POST /rooms/${id}/leave`, {})
  expect(left.body).toMatchObject({ settled: true, exp: 90, minutes: 90 })
  const seen = (await other.call(`GET /rooms/${id}`)).body
  expect(seen).toMatchObject({ host_user_id: names[1]?.userId, player_count: 1 })
  await other.call(`POST /rooms/${id}/leave`, {})
  expect((await one.call(`GET /rooms/${id}`)).body).toMatchObject({ status: 'closed' })
})

test.each([
  ['a wrong password', { password: '8888' }, { password: '1' }, 403, 'forbidden'],
  ['too few points', { min_points: 9_999 }, {}, 400, 'points_out_of_range'],
  ['a room of a club that one is no member of', { club_id: 13 }, {}, 403, 'club_membership_required'],
])('%s keeps people out', async (_case, room, entry, status, code) => {
  const { id } = await openRoom(room)
  const refused = await other.call(`POST /rooms/${id}/join`, entry)
  expect(refused).toMatchObject({ status, body: { error: { code } } })
  expect((await other.call(`GET /rooms/${id}`)).body).not.toHaveProperty('notice')
})

test('a daily check-in in the service conversation is answered and counts once a day', async () => {
  const { id } = (await one.call<{ id: number }>('POST /conversations/club-service/11', { checkin: true }))
    .body
  const checkin = () =>
    one.call(`POST /conversations/${id}/messages`, { kind: 'checkin', client_msg_id: randomUUID() })
  expect((await checkin()).body).toMatchObject({ checkin_reply: { payload: { recorded: true } } })
  expect((await checkin()).body).toMatchObject({ checkin_reply: { payload: { recorded: false } } })
  expect((await one.call('GET /clubs/11/checkin')).body).toMatchObject({ checked_today: true })
})
