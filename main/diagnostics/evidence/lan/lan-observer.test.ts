/*
 * Drives the observer with fake timers through a client whose session, room, games and anchor the
 * tests change while it runs. Ticks come from the `pass` helper, and the mocked collection takes
 * 20 seconds unless it is aborted. The tests check when observations start, what stops them, and
 * which results are kept or reported.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { initialOverlayState, type OverlayPeer, type OverlayState } from '../../../../bridge'
import { createLanDiscoveryObserver } from './lan-observer'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const peer = (virtualIp: string, entry = false) => ({ virtualIp, entry }) as OverlayPeer
/**
 * In seconds, the unit that `pass` takes.
 */
const MINUTE = 60

function observe() {
  const client = {
    session: { id: 'online-1', token: 'token-1' } as { id: string; token: string } | null,
    room: {
      ...initialOverlayState,
      phase: 'online',
      roomId: '1',
      epoch: 1,
      virtualIp: '10.0.0.2',
      peers: [peer('10.0.0.1', true), peer('10.0.0.2'), peer('10.0.0.9'), peer('10.0.0.10')],
    } as OverlayState,
    isRequired: true,
    games: [{ pid: 7, name: 'blocks.exe' }],
    anchor: null as string | null,
  }
  // Aborting clears the timer and rejects, so that a stopped collection leaves no timer behind for
  // the count at the end of the first test.
  const collect = vi.fn(
    (_target: object, signal: AbortSignal) =>
      new Promise<object>((resolve, reject) => {
        const timer = setTimeout(resolve, 20_000, { game_before: {} })
        signal.addEventListener('abort', () => (clearTimeout(timer), reject(signal.reason as Error)))
      }),
  )
  const report = vi.fn()
  const observer = createLanDiscoveryObserver({
    session: () => client.session,
    room: () => client.room,
    required: () => client.isRequired,
    anchor: () => client.anchor,
    games: () => client.games,
    collect: collect as never,
    report,
  })
  // Ticks once every five seconds. The tick comes before the wait, so work that it starts has
  // already run for five seconds when the next one comes.
  async function pass(seconds: number) {
    for (let passed = 0; passed < seconds; passed += 5) {
      observer.tick()
      await vi.advanceTimersByTimeAsync(5000)
    }
  }
  return { client, collect, report, observer, pass }
}

test('one observation in 15 minutes, also in another room; a new sign-in starts afresh', async () => {
  const { client, collect, report, observer, pass } = observe()
  await pass(MINUTE)
  expect(collect.mock.calls.map(([target]) => target)).toEqual([
    { room_id: '1', epoch: 1, local_ip: '10.0.0.2', peer_ip: '10.0.0.10', games: client.games },
  ])
  await pass(MINUTE)
  expect(report.mock.calls).toMatchObject([
    [{ room_id: '1', status: 'observed', evidence: { game_before: {} } }],
  ])
  client.room = { ...client.room, roomId: '2' }
  // Only 14 minutes have passed by the end of this, so the pause from the first room still holds
  // in the second.
  await pass(12 * MINUTE)
  expect(collect).toHaveBeenCalledTimes(1)
  expect(observer.diagnosticState()).toMatchObject({
    reason: 'rate_limited',
    room_id: '2',
    room_peer_count: 2,
  })
  client.anchor = '10.0.0.9'
  await pass(3 * MINUTE)
  expect(collect.mock.lastCall![0]).toMatchObject({ room_id: '2', peer_ip: '10.0.0.9' })
  expect(observer.snapshot()).toHaveLength(2)

  // The next tick empties the history and lifts the pause, so the third collection starts within a
  // minute.
  client.session = { id: 'online-2', token: 'token-2' }
  await pass(5)
  expect(observer.snapshot()).toEqual([])
  await pass(MINUTE)
  expect(collect).toHaveBeenCalledTimes(3)
  // Starts are 15 minutes apart and results are kept for 30, so the oldest has expired by now.
  await pass(31 * MINUTE)
  expect(observer.snapshot().length).toBeLessThanOrEqual(2)
  observer.dispose()
  await pass(20 * MINUTE)
  expect([observer.snapshot(), observer.diagnosticState().reason, vi.getTimerCount()]).toEqual([
    [],
    'disposed',
    0,
  ])
})

test.each<[string, (client: ReturnType<typeof observe>['client']) => void, object]>([
  ['nobody is signed in', (client) => (client.session = null), { status: 'inactive', reason: 'no_session' }],
  ['the room needs no broadcast', (client) => (client.isRequired = false), { status: 'not_required' }],
  ['the network is down', (client) => (client.room.phase = 'failed'), { reason: 'room_not_ready' }],
  ['no game runs', (client) => (client.games = []), { reason: 'no_selected_game_processes' }],
  ['only the entry node is there', (client) => client.room.peers.splice(1), { reason: 'no_room_peer' }],
])('nothing is observed while %s', async (_case, change, state) => {
  const { client, collect, observer, pass } = observe()
  change(client)
  await pass(5 * MINUTE)
  expect(collect).not.toHaveBeenCalled()
  expect(observer.diagnosticState()).toMatchObject(state)
})

// The peer changes every 10 seconds, less than the shortest delay of 15, so the wait begins anew
// each time.
test('a peer that comes and goes starts none', async () => {
  const { client, collect, pass } = observe()
  for (let turn = 0; turn < 30; turn++) {
    client.room = { ...client.room, peers: [peer(`10.0.0.${3 + (turn % 2)}`)] }
    await pass(10)
  }
  expect(collect).not.toHaveBeenCalled()
})

// When the game ends, the room is still the same and the cancelled observation is reported. After
// leaving the room or signing out, nothing is.
test.each([
  [
    'the game ends',
    (client: ReturnType<typeof observe>['client']) => void (client.games = []),
    ['cancelled'],
  ],
  [
    'the room is left',
    (client: ReturnType<typeof observe>['client']) => void (client.room.roomId = null),
    [],
  ],
  ['the user signs out', (client: ReturnType<typeof observe>['client']) => void (client.session = null), []],
])('an observation stops at once when %s', async (_case, change, kept) => {
  const { client, collect, report, pass } = observe()
  while (collect.mock.calls.length === 0) await pass(5)
  change(client)
  // No tick happens here. The abort must come from the observation's own check, which runs every
  // 250 ms.
  await vi.advanceTimersByTimeAsync(300)
  expect(collect.mock.lastCall![1].aborted).toBe(true)
  expect(report.mock.calls.map(([{ status }]) => status)).toEqual(kept)
})
