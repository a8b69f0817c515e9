/*
 * Runs the quality loop on fake timers, from the state of the overlay to the request body and back
 * to the rows that the page can look up. The loop keeps its rows and the chosen anchor in module
 * state, so each test starts it anew and stops it afterwards, which clears both. A tick of 5 s
 * causes at most one upload, and the mocked reply supplies the rows.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { initialOverlayState, type OverlayPeer, type OverlayState } from '../../../bridge'
import { useAccount } from '../../core/data'
import { acceptPushedQuality, chooseQualityAnchor, findNetQualityRow, startNetQualityLoop } from '.'

const upload = vi.hoisted(() => vi.fn())
vi.mock('../../core/api/room-network', () => ({ reportRoomNetQuality: upload }))

const peer = (index: number, more: Partial<OverlayPeer> = {}) =>
  ({
    virtualIp: `10.0.0.${index}`,
    nickname: `p${index}`,
    latencyMs: 5,
    lossPct: 0,
    link: 'p2p',
    entry: false,
    ...more,
  }) as OverlayPeer

const up: OverlayState = {
  ...initialOverlayState,
  phase: 'online',
  roomId: '3',
  epoch: 2,
  peers: [
    peer(1, { entry: true }),
    peer(2, { link: 'relay' }),
    ...Array.from({ length: 40 }, (_, i) => peer(i + 3)),
  ],
  quality: { anchor: null, node: null, listening: true },
}
let overlay: OverlayState
let stop: () => void

beforeEach(() => {
  vi.useFakeTimers()
  upload.mockReset().mockResolvedValue({ rows: [{ user_id: 7, grade: 3 }] })
  // `chooseQualityAnchor` calls `catch` on the result, so the stub must return a promise.
  vi.stubGlobal('vostrala', { overlay: { setQualityAnchor: async () => {} } })
  overlay = up
  useAccount().currentActiveRoom = { id: 3, title: '' }
  stop = startNetQualityLoop(() => overlay)
})
afterEach(() => {
  stop()
  useAccount().clear()
  vi.useRealTimers()
})
const tick = () => vi.advanceTimersByTimeAsync(5000)

test('reports the links to the players and shows what the server makes of them', async () => {
  // The anchor is chosen after the loop has started, because the start resets it. Its peer has a
  // relay link, which gives `path` below.
  chooseQualityAnchor(3, '10.0.0.2')
  await tick()
  const [roomId, body] = upload.mock.calls[0]!
  expect(roomId).toBe(3)
  expect(body).toMatchObject({ v: 1, listening: true, path: 'relay' })
  // Of the 42 peers one is the entry. The other 41 are cut to 32, and the list begins with `p2`.
  expect(body.peers).toHaveLength(32)
  expect(body.peers[0]).toEqual(['p2', 5, 0, 'relay'])
  expect(findNetQualityRow(3, 7)).toEqual({ user_id: 7, grade: 3 })
  expect(findNetQualityRow(4, 7)).toBe(undefined)
})

test.each<[string, Partial<OverlayState>, number]>([
  ['degraded', { phase: 'degraded' }, 1],
  ['still preparing', { phase: 'preparing' }, 0],
  ['of another room', { roomId: '4' }, 0],
  ['not measured', { quality: null }, 0],
])('a network that is %s sends %o', async (_case, state, reports) => {
  // The loop calls its getter at every tick, so replacing the variable is enough.
  overlay = { ...up, ...state }
  await tick()
  expect(upload).toHaveBeenCalledTimes(reports)
})

test.each([
  [2, true],
  [1, false],
])('evidence of network epoch %i is sent: %s', async (epoch, sent) => {
  overlay = { ...up, qualityContext: { room_id: '3', epoch } as never }
  await tick()
  // Evidence of another epoch leaves the key out altogether, so the test looks for the key and not
  // for a value.
  expect('evidence' in upload.mock.calls[0]![1]).toBe(sent)
})

test('rows of a room that the user has left are dropped', async () => {
  let answer!: (rows: object) => void
  upload.mockReturnValue(new Promise((resolve) => (answer = resolve)))
  await tick()
  useAccount().currentActiveRoom = null
  // Coming back to the same room must not revive the old request. The watcher flushes
  // synchronously and so sees both changes; a batched one would compare 3 with 3 and keep the old
  // run.
  useAccount().currentActiveRoom = { id: 3, title: '' }
  answer({ rows: [{ user_id: 7 }] })
  // Runs the waiting promise callbacks without reaching another upload.
  await vi.advanceTimersByTimeAsync(0)
  acceptPushedQuality({ type: 'push.room.netq', room_id: 4, quality: { rows: [{ user_id: 7 }] } })
  expect(findNetQualityRow(3, 7) ?? findNetQualityRow(4, 7)).toBe(undefined)
  acceptPushedQuality({ type: 'push.room.netq', room_id: 3, quality: { rows: [{ user_id: 7 }] } })
  expect(findNetQualityRow(3, 7)).toBeDefined()
})
