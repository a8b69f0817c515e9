/*
 * Checks how changes to a room are told by the server's state after a lost answer. The first test
 * runs a table through `lose`, where the call must fail on the old state and succeed on the new
 * one. The second test creates and leaves a room at the same time, to see when the room that the
 * user sits in counts as the one just created.
 */
import { expect, test } from 'vitest'
import { api } from '.'
import { useLostAnswers } from './lost-answers.fixture'
import { pass } from './served-page.fixture'

const { served, lost, lose } = useLostAnswers()

const form = { title: '今晚开岛', game: 'mc', max_players: 4, mode: 'p2p' } as const
const link = { id: 1, title: '解说', url: 'https://live.test/1' }
/**
 * The two ranges differ only in `min_points`: null becomes 5, while `max_points` stays null in
 * both.
 */
const [open, points] = [
  { min_points: null, max_points: null },
  { min_points: 5, max_points: null },
]
const members = [{ user_id: 7 }, { user_id: 8 }]

// Some new states differ in form from what was sent. The tags come back as b, a after a, b was
// sent, so their order must not matter, and the notice comes back without its trailing space.
test.each<[string, () => Promise<unknown>, string, object, object, string?]>([
  ['join', () => api.joinRoom(3), 'POST /rooms/3/join', {}, { notice: '' }],
  ['dismissal', () => api.dismissRoom(3), 'POST /rooms/3/dismiss', { status: 'open' }, { status: 'closed' }],
  ['lock', () => api.lockRoom(3, true), 'POST /rooms/3/lock', { locked: false }, { locked: true }],
  [
    'relay for all',
    () => api.updateRoomForceRelay(3, true),
    'POST /rooms/3/relay',
    { force_relay: false },
    { force_relay: true },
  ],
  ['notice', () => api.setRoomNotice(3, '新 '), 'POST /rooms/3/notice', { notice: '旧' }, { notice: '新' }],
  ['points range', () => api.setRoomPoints(3, points), 'POST /rooms/3/points', open, points],
  ['choice of tags', () => api.setRoomTags(3, ['a', 'b']), 'POST /rooms/3/tags', {}, { tags: ['b', 'a'] }],
  [
    'new stream',
    () => api.createRoomStreamLink(3, link.title, link.url),
    'POST /rooms/3/streams',
    {},
    { stream_links: [link] },
  ],
  [
    'removed stream',
    () => api.deleteRoomStreamLink(3, 1),
    'DELETE /rooms/3/streams/1',
    { stream_links: [link] },
    {},
  ],
  [
    'kick',
    () => api.kickRoomMember(3, 8, false),
    'POST /rooms/3/kick',
    { members },
    { members: [members[0]] },
  ],
  [
    'new host',
    () => api.transferRoomHost(3, 8),
    'POST /rooms/3/transfer',
    { host_user_id: 7 },
    { host_user_id: 8 },
  ],
  [
    'rating',
    () => api.rateRoom({ roomId: 3, score: 5 }),
    'POST /rooms/3/rate',
    { items: [{ room_id: 3 }] },
    { items: [] },
    'GET /rooms/pending-ratings',
  ],
  [
    'lucky bag',
    () => api.claimLuckyBag(3, 9),
    'POST /rooms/3/lucky-bags/9/claim',
    { claimed: false },
    { claim: { won: false } },
    'GET /rooms/3/lucky-bags/9',
  ],
])('a %s whose answer got lost is told by what the server has', async (...row) => {
  // Most rows are settled by reading the room itself. The rating and the lucky bag name another
  // route.
  const [, change, route, before, after, look = 'GET /rooms/3'] = row
  await lose(change, route, look, { id: 3, ...before }, { id: 3, ...after })
})

test.each([
  ['the one that was asked for', '今晚开岛', 7, '', true],
  ['another one of theirs', '昨晚的', 7, '', false],
  ["somebody else's of that name", '今晚开岛', 8, '', false],
  ['an earlier try, without the password of this one', '今晚开岛', 7, '1234', false],
])('the user sits in a room after a lost answer: %s', async (_case, title, host_user_id, password, isNew) => {
  // Only the first case matches in title, host (user 7) and password. The last one asks for a
  // password, but this room has none, so it can't be the new room.
  const room = { id: 3, title, game: 'mc', host_user_id, has_password: false, notice: '' }
  Object.assign(served.answers, {
    'POST /rooms': lost,
    'POST /rooms/3/leave': lost,
    'GET /rooms/3': () => room,
    'GET /me': () => ({ user: { id: 7 }, active_room: { id: 3, title } }),
  })
  // Both calls start before the time passes, so one wait serves both. `allSettled` also handles a
  // rejection that comes during that wait. Leaving fails in all cases, because `GET /me` still
  // names room 3 as active.
  const outcomes = Promise.allSettled([api.createRoom({ ...form, password }), api.leaveRoom(3)])
  await pass(3000)
  const [created, left] = await outcomes
  expect([created.status, left.status]).toEqual([isNew ? 'fulfilled' : 'rejected', 'rejected'])

  served.tell()
  expect(await api.leaveRoom(3)).toMatchObject({ settled: false, new_medals: [] })
})
