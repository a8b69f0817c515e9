/*
 * Feeds server frames to the push routing and checks what comes out at the other end. The mocked
 * socket module keeps the routing's listener in `socket.says`, so a test sends a frame by calling
 * it. Calls to the mocked features are noted as text in `received`, while data refreshes and
 * bridge calls are spies. The routing gathers refreshes for 300 ms on a fake clock, so a test must
 * move the clock on before it looks at them. The reminder and medal tests go on to the real notice
 * state.
 */
import type { ServerFrame } from '@vostrala/ws-protocol'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as data from '../../core/data'
import * as directories from '../../core/directories'
import * as session from '../../core/session'
import { onTicketPush } from '../../diagnostics'
import { eventReminder, startPushRouting, titleAwardNotice, titleAwards } from '.'

/**
 * Vitest moves `vi.mock` calls above the imports, so what their factories share must be hoisted
 * too. The function is replaced when the routing subscribes.
 */
const socket = vi.hoisted(() => ({ says: (_frame: object) => {} }))
vi.mock('../../core/socket', () => ({
  closeSocket: () => {},
  onSocketMessage: (listener: (frame: ServerFrame) => void) => {
    socket.says = listener as never
    // After the routing unsubscribes, a frame goes nowhere.
    return () => (socket.says = () => {})
  },
}))
// The rest of the module stays real, because the tests use its account state and
// `resetAccountData`.
vi.mock('../../core/data', async (original) => ({
  ...(await original<typeof data>()),
  applyClubOnlineCounts: vi.fn(),
  notifyResourceChange: vi.fn(),
  refreshClubRoomDetails: vi.fn(),
  // The template joins the ids, so `[3]` is noted as `refreshInviteRooms 3`.
  refreshInviteRooms: (ids: number[]) => received.push(`refreshInviteRooms ${ids}`),
  refreshLobbyRooms: vi.fn(),
  refreshResources: vi.fn(),
}))
vi.mock('../../core/session', () => ({ refreshMe: vi.fn(async () => {}) }))
vi.mock('../../core/directories', () => ({ recheckWatchedPeople: vi.fn(), registerPeopleLookup: () => {} }))

/** The calls that reached the features, as `receiver arguments`. */
const { received, noting, exitingRoom } = vi.hoisted(() => {
  const received: string[] = []
  const note =
    (name: string) =>
    (...args: unknown[]) => {
      // A frame is noted by its type and other values by their text, so `(5, true)` gives
      // `applyServicePresence 5 true`. A call without arguments leaves just the name.
      received.push([name, ...args.map((arg) => (arg as ServerFrame)?.type ?? String(arg))].join(' '))
    }
  /** Stands in for a feature's `index.ts`. All exports record their calls, except those in `given`. */
  const noting = (given: Record<string, unknown> = {}) =>
    new Proxy(given, {
      // Makes any name count as an export, so an import that isn't in `given` gets a recorder
      // instead of an error.
      has: () => true,
      // With a `then`, the object would be taken for a promise.
      get: (_, name) => given[String(name)] ?? (name === 'then' ? undefined : note(String(name))),
    })
  return { received, noting, exitingRoom: { value: false } }
})
vi.mock('../../chat', () => noting())
vi.mock('../../voice', () => noting())
vi.mock('../../people', () => noting())
vi.mock('../../login', () => noting())
// These two are read as state through `value`, so a recorder function would not do.
vi.mock('../../seat', () => noting({ currentJoinAttempt: { value: null }, exitingRoom }))
vi.mock('../../navigation', () => ({ isPageCovered: () => false }))
vi.mock('../router', () => ({ appRouter: {} }))
vi.mock('../unasked', () => {
  const note = (name: string) => (_router: object, page: { params: { id: number } }) =>
    received.push(`${name} ${page.params.id}`)
  // The notes use other names than the exports: `visitUnasked` appears as `openRoomPage`, and
  // `offerPage` as `offerRoomPage`.
  return { visitUnasked: note('openRoomPage'), offerPage: note('offerRoomPage') }
})

const machine = { startRepair: vi.fn(async () => {}), refreshCatalog: vi.fn(async () => {}) }
let stop: () => void

// The fake clock and the bridge stub must be in place before the routing starts, or its timers
// would run on the real clock.
beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  // Emptied in place, because the recorders hold this same array.
  received.length = 0
  exitingRoom.value = false
  vi.stubGlobal('vostrala', {
    stewardRepair: { start: machine.startRepair },
    catalog: { refresh: machine.refreshCatalog },
  })
  stop = startPushRouting()
})
afterEach(() => {
  // Comes before the real clock returns, so that the routing ends on the clock on which it
  // started.
  stop()
  vi.useRealTimers()
})

const flush = () => vi.advanceTimersByTime(300)

// Each row holds a frame type, its other fields, the expected calls in order, and the resource
// names to refresh. Presence counts only if both ids agree: 5 and 5 pass, 5 and 6 don't. In
// `domains`, the 5 is dropped and 'events' stays, but a bare string is ignored. A room id of 'x'
// refreshes no invites. The type `toString` must not find the method that every plain object
// inherits.
test.each<[string, object, string[], string[]]>([
  ['push.message', {}, ['forwardChatPush push.message'], []],
  ['push.conv.left', {}, ['forwardChatPush push.conv.left'], []],
  [
    'push.steward.presence',
    { user_id: 5, service_member_user_id: 5, presence: 'online' },
    ['applyServicePresence 5 true'],
    [],
  ],
  ['push.steward.presence', { user_id: 5, service_member_user_id: 6, presence: 'online' }, [], []],
  ['push.friend.request', {}, ['handleFriendPush push.friend.request'], []],
  ['push.profile', {}, [], ['player-card', 'leaderboard']],
  ['push.resources', { domains: ['events', 5] }, [], ['events']],
  ['push.resources', { domains: 'events' }, [], []],
  [
    'push.room.members',
    { room_id: 3 },
    ['applyRoomTeams push.room.members', 'applyRoomPush push.room.members', 'refreshInviteRooms 3'],
    [],
  ],
  [
    'push.room.state',
    { room_id: 'x' },
    ['applyRoomPush push.room.state', 'applyActiveRoomPush push.room.state'],
    ['growth', 'exp-ledger', 'leaderboard'],
  ],
  ['push.net.revoked', {}, ['applyActiveRoomPush push.net.revoked', 'applyRoomPush push.net.revoked'], []],
  ['push.net.rotated', {}, ['renewRoomLeaseNow'], []],
  ['push.gathering.host', { room_id: 3 }, ['openRoomPage 3'], []],
  ['push.voice.permission', {}, ['applyVoicePermission push.voice.permission'], []],
  ['push.voice.microphone', {}, ['applyVoiceMicrophone push.voice.microphone'], []],
  ['push.voice_state', {}, ['applyVoiceState push.voice_state'], []],
  ['push.qr.scanned', {}, ['notePhoneLoginTicket push.qr.scanned'], []],
  ['push.catalog', {}, [], ['room-games', 'game-tags']],
  ['push.audit.message', {}, [], []],
  ['toString', {}, [], []],
])('%s %o reaches %j and refreshes %j', (type, fields, receivers, names) => {
  socket.says({ type, ...fields })
  flush()
  expect(received).toEqual(receivers)
  // With no names, there must be no call at all, not a call with an empty list.
  expect(vi.mocked(data.refreshResources).mock.calls).toEqual(names.length > 0 ? [[names]] : [])
})

test('a first change opens a window of 300 ms; what comes later waits for the next one', () => {
  socket.says({ type: 'push.profile' })
  vi.advanceTimersByTime(200)
  socket.says({ type: 'push.resources', domains: ['events', 'player-card'] })
  // This is 300 ms after the first frame but only 100 ms after the second, so a later frame
  // doesn't extend the window. `player-card` was named by both frames and is listed once.
  vi.advanceTimersByTime(100)
  expect(vi.mocked(data.refreshResources).mock.calls).toEqual([[['player-card', 'leaderboard', 'events']]])
  socket.says({ type: 'push.profile' })
  // The second window starts with its own first frame: nothing happens at 299 ms, and the refresh
  // comes at 300.
  vi.advanceTimersByTime(299)
  expect(data.refreshResources).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(1)
  expect(data.refreshResources).toHaveBeenCalledTimes(2)
})

test.each([
  ['ctl.ready', ['resyncChat false']],
  ['ctl.desync', ['resyncChat true', 'refreshRoomTeams']],
])('after %s everything is refreshed once', (type, receivers) => {
  socket.says({ type })
  socket.says({ type: 'push.profile' })
  socket.says({ type: 'push.lobby', game: 'a' })
  flush()
  expect(received).toEqual(receivers)
  // `null` stands for all resources. It takes the place of the names from `push.profile`, and the
  // lobby change queued in the same window needs no refresh of its own.
  expect(vi.mocked(data.refreshResources).mock.calls).toEqual([[null]])
  expect(data.notifyResourceChange).toHaveBeenCalledWith(null)
  expect(data.refreshLobbyRooms).not.toHaveBeenCalled()
  for (const refresh of [session.refreshMe, directories.recheckWatchedPeople, machine.refreshCatalog])
    expect(refresh).toHaveBeenCalledTimes(1)
})

test('an account switch forgets what was queued', () => {
  socket.says({ type: 'ctl.ready' })
  // The reset falls inside the open window, so the refresh queued for the old account must not run
  // when the window ends.
  data.resetAccountData()
  flush()
  expect(data.refreshResources).not.toHaveBeenCalled()
})

// Valid counts are applied directly, which makes a refresh of `clubs` needless. A negative count
// or a key that isn't a number rejects the whole set, even the good entry for club 7, and `clubs`
// is refreshed as usual.
test.each([
  [{ 7: 3 }, [new Map([[7, 3]])], ['events']],
  [{ 7: 3, 8: -1 }, undefined, ['clubs', 'events']],
  [{ x: 3 }, undefined, ['clubs', 'events']],
])('online counts %o are patched in place or, if one is wrong, not at all', (counts, patched, names) => {
  socket.says({ type: 'push.resources', domains: ['clubs', 'events'], club_online_counts: counts })
  flush()
  // Without a call, `calls[0]` is undefined, which is what the last two rows expect.
  expect(vi.mocked(data.applyClubOnlineCounts).mock.calls[0]).toEqual(patched)
  expect(data.refreshResources).toHaveBeenCalledWith(names)
})

// An empty `game` counts as none given. A `club_id` of null is kept apart from a missing one,
// which becomes undefined. `room-stats` is refreshed only in the row that names a game.
test.each([
  [{ game: 'a' }, { game: 'a', clubId: undefined }, ['room-stats']],
  [{ game: '', club_id: 7 }, { game: undefined, clubId: 7 }, []],
  [{ club_id: null }, { game: undefined, clubId: null }, []],
])('a lobby change %o refreshes the lists it concerns', (fields, change, names) => {
  socket.says({ type: 'push.lobby', ...fields })
  flush()
  expect(data.refreshLobbyRooms).toHaveBeenCalledWith([change], names)
})

// The first frame for room 3 arrives while the user is in room 4, the second while they are
// leaving room 3. Both only offer the page. Once the exit is over, the same frame opens it.
test('a host is not taken out of another room, nor while they leave one', () => {
  const opened = { type: 'push.gathering.host', room_id: 3 }
  data.useAccount().currentActiveRoom = { id: 4, title: '' }
  socket.says(opened)
  data.useAccount().currentActiveRoom = { id: 3, title: '' }
  exitingRoom.value = true
  socket.says(opened)
  expect(received).toEqual(['offerRoomPage 3', 'offerRoomPage 3'])
  exitingRoom.value = false
  socket.says(opened)
  expect(received.at(-1)).toBe('openRoomPage 3')
  // The account state is real and shared, and `beforeEach` doesn't reset it.
  data.useAccount().clear()
})

test('a repair request starts a session, and tickets reach their listeners', () => {
  socket.says({ type: 'push.repair.inspect_request', conversation_id: '9' })
  socket.says({ type: 'push.repair.inspect_request', conversation_id: 9 })
  // Only the numeric id starts a session; the text '9' is ignored.
  expect(machine.startRepair.mock.calls).toEqual([[{}, false, 9]])
  const heard = vi.fn()
  const remove = onTicketPush(heard)
  socket.says({ type: 'push.ticket.edit', ticket_id: 1 })
  remove()
  socket.says({ type: 'push.ticket.edit', ticket_id: 2 })
  expect(heard.mock.calls).toEqual([[{ type: 'push.ticket.edit', ticket_id: 1 }]])
})

test('awarded titles are congratulated on once, together, and until the notice goes', () => {
  const award = (...medals: object[]) => socket.says({ type: 'push.medal.awarded', medals })
  // The medal without a name is dropped, and the unknown rarity becomes 'common'.
  award({ id: 1, name: '新星', rarity: 'odd' }, { id: 2 })
  // Id 1 is still in the current notice, so it isn't counted again.
  award({ id: 1, name: '新星' })
  expect(titleAwardNotice.current.value).toMatchObject({ text: '恭喜获得头衔「新星」', tone: 'info' })
  expect(titleAwards.value).toMatchObject([{ id: 1, rarity: 'common', game: '' }])
  award({ id: 3, name: '老将' })
  expect(titleAwardNotice.current.value?.text).toBe('恭喜获得头衔「新星」等 2 个')
  // The notice lasts 6000 ms. When it goes, the list is emptied with it, so the next notice starts
  // its count afresh.
  vi.advanceTimersByTime(6000)
  expect(titleAwards.value).toEqual([])
})

test('an event reminder fills in what the server left out, and goes with its account', () => {
  // Without a start time there is nothing to count down to, so no timer is set and the reminder
  // stays until the account is reset.
  socket.says({ type: 'push.event.reminder', event_id: 4 })
  expect(eventReminder.value).toEqual({
    eventID: 4,
    slug: '',
    title: '你报名的比赛',
    startsAt: '',
    kind: 'hour',
  })
  data.resetAccountData()
  expect(eventReminder.value).toBe(null)
})

test('an event reminder goes when the match starts, also after a sleep, and never comes after that', () => {
  const startsAt = Date.now() + 3_600_000
  const push = { type: 'push.event.reminder', event_id: 4, starts_at: new Date(startsAt).toISOString() }
  socket.says(push)
  // The reminder rechecks at most every 5000 ms. The last timer covers just what is left, so it
  // ends on the exact millisecond.
  vi.advanceTimersByTime(3_599_999)
  expect(eventReminder.value).not.toBe(null)
  vi.advanceTimersByTime(1)
  expect(eventReminder.value).toBe(null)
  // The start has passed, so the reminder is removed within the same call that sets it.
  socket.says(push)
  expect(eventReminder.value).toBe(null)

  vi.setSystemTime(startsAt - 3_600_000)
  socket.says(push)
  // Moves the clock without running timers, as a sleep does. A single timer for the whole hour
  // would still have the hour to wait, but the next recheck is at most 5000 ms away.
  vi.setSystemTime(startsAt)
  vi.advanceTimersByTime(5000)
  expect(eventReminder.value).toBe(null)
})

test('every minute what turned stale is refreshed without a push', () => {
  vi.advanceTimersByTime(60_000)
  expect(data.refreshResources).toHaveBeenCalledWith(null, true)
  expect(data.notifyResourceChange).toHaveBeenCalledWith(['pricing', 'room-events'])
  // `afterEach` calls `stop` again, so a second call must do no harm.
  stop()
  vi.advanceTimersByTime(60_000)
  expect(data.refreshResources).toHaveBeenCalledTimes(1)
})
