/*
 * Drives the watcher with fake timers and a fake machine, whose processes, account and helper
 * answers the tests change between steps. A change to `machine` shows once `seconds` has moved the
 * clock far enough for a scan. `told` hands out the traces since its last call, so each
 * expectation covers one step. Several tests end by counting timers, because a watcher with
 * nothing left to do must not keep any.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OverlayTrace } from '../../../../bridge'
import { createGameProcessWatcher } from './game-watcher'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * With 0 it runs what is due now and lets pending promises settle, which is how the tests wait for
 * a room's first scan.
 */
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)
const blocks = { pid: 7, name: 'Blocks.exe', memKb: 2048 }
const isles = { pid: 8, name: 'isles.exe', memKb: null }

function watch(given: { platform?: NodeJS.Platform } = {}) {
  const machine = {
    rows: [] as { pid: number; name: string; memKb: number | null }[],
    owner: 'ann' as string | null,
    births: {} as Record<number, string>,
    crash: vi.fn(async (_search: object): Promise<never> => null as never),
    list: vi.fn(async () => machine.rows),
    observe: vi.fn(async (params: object) => ({
      targets: (params as { targets: { pid: number }[] }).targets.map(({ pid }) => ({
        pid,
        started_at: machine.births[pid],
        status: 'watching',
      })),
    })),
    evidence: vi.fn(async () => ({ status: 'present' })),
  }
  const traces: OverlayTrace[] = []
  const watcher = createGameProcessWatcher({
    platform: 'win32',
    ...given,
    ...machine,
    // Looks the function up at each call instead of using the copy that the spread has made.
    list: () => machine.list(),
    // The keys are in lowercase, while one process is called `Blocks.exe`. It therefore matches
    // only where case is ignored.
    targets: () =>
      new Map([
        ['blocks.exe', '方块纪元'],
        ['isles.exe', '群岛争霸'],
      ]),
    // Replaces the plain value from the spread, so that a test can sign the account out later.
    owner: () => machine.owner,
    captureGame: () => '方块纪元',
  })
  watcher.on('trace', (trace) => traces.push(trace))
  // `splice(0)` empties the list, so a trace is returned once.
  const told = () => traces.splice(0).map(({ kind, roomId, data }) => ({ kind, roomId, ...data }))
  return { machine, watcher, told }
}

test('a game is noticed when it runs already, when it starts and when it ends, also after the room', async () => {
  const { machine, watcher, told } = watch()
  machine.rows = [blocks, { pid: 9, name: 'notepad.exe', memKb: 1 }]
  watcher.setRoom('1')
  await seconds(0)
  expect(told()).toEqual([
    { kind: 'game.running', roomId: '1', game: '方块纪元', name: 'Blocks.exe', pid: 7, initial: true },
  ])
  // 4,194,304 KiB is 4096 MB. This becomes the peak, while the last value seen is 2048 KiB, or 2
  // MB.
  machine.rows = [{ ...blocks, memKb: 4_194_304 }, isles]
  await seconds(5)
  expect(told()).toEqual([{ kind: 'game.started', roomId: '1', game: '群岛争霸', name: 'isles.exe', pid: 8 }])
  expect(watcher.current()).toEqual([
    { pid: 7, name: 'Blocks.exe' },
    { pid: 8, name: 'isles.exe' },
  ])
  expect(watcher.diagnosticState()).toMatchObject({
    room_id: '1',
    status: 'present',
    matched_process_count: 2,
    selected_process_count: 2,
    stale: false,
  })

  watcher.setRoom(null)
  expect(watcher.diagnosticState()).toMatchObject({ status: 'inactive', last_success_at: null })
  // The room has been left, but games seen in it are followed to their end. Pid 8 was first seen
  // at 5 seconds and is gone at 10, so it ran for 5. Pid 10 is new and must not be told at all.
  machine.rows = [blocks, { pid: 10, name: 'isles.exe', memKb: 1 }]
  await seconds(5)
  machine.rows = []
  await seconds(15)
  expect(told()).toMatchObject([
    { kind: 'game.exited', pid: 8, ran_s: 5, peak_mem_mb: null, last_mem_mb: null, crash: null },
    { kind: 'game.exited', pid: 7, roomId: '1', ran_s: 15, peak_mem_mb: 4096, last_mem_mb: 2 },
  ])
  const scans = machine.list.mock.calls.length
  await seconds(600)
  // Once the last game has ended outside a room, scanning stops for good.
  expect([machine.list.mock.calls.length, vi.getTimerCount()]).toEqual([scans, 0])
})

test('the helper’s start time finds the crash, and tells a pid that went to another process', async () => {
  const { machine, watcher, told } = watch()
  const [first, second] = ['2026-03-05T19:00:00.1234567Z', '2026-03-05T19:10:00Z']
  machine.rows = [blocks, isles]
  machine.births = { 7: first }
  watcher.setRoom('1')
  await seconds(0)
  // The helper is only asked to watch the room's own game.
  expect(machine.observe).toHaveBeenLastCalledWith({ targets: [{ pid: 7, name: 'Blocks.exe' }] })
  told()

  // The pid and name stay the same and only the start time changes, which must count as one
  // process ending and another starting.
  machine.births = { 7: second }
  // A failed lookup must not swallow the exit. It is told with `crash_unchecked`, so that null
  // isn't read as proof that there was no crash.
  machine.crash.mockRejectedValueOnce(new Error('log locked'))
  await seconds(10)
  expect(told()).toMatchObject([
    { kind: 'game.started', pid: 7, process_started_at: second, pid_reused: true },
    {
      kind: 'game.exited',
      pid: 7,
      process_started_at: first,
      crash: null,
      crash_unchecked: true,
      crash_capture_status: 'watching',
      crash_evidence: { status: 'present' },
    },
  ])
  // The fake clock stands still between steps, so `to` only equals `Date.now()` if the lookup ran
  // at the very end of the ten seconds.
  expect(machine.crash).toHaveBeenCalledWith({
    name: 'Blocks.exe',
    pid: 7,
    from: Date.parse(first),
    to: Date.now(),
    processStartedAt: Date.parse(first),
  })
  // Pid 7 now belongs to a program that is no game, so the game that had it has ended.
  machine.rows = [{ ...blocks, name: 'notepad.exe' }, isles]
  machine.evidence.mockRejectedValueOnce(new Error('no helper'))
  await seconds(10)
  expect(told()).toMatchObject([
    {
      kind: 'game.exited',
      process_started_at: second,
      crash_evidence: { reason: 'helper_collection_failed' },
    },
  ])
  expect(watcher.current()).toEqual([{ pid: 8, name: 'isles.exe' }])
})

test('a helper that was out of reach is told again to watch nothing, and then left alone', async () => {
  const { machine, watcher } = watch()
  machine.observe.mockResolvedValueOnce({ status: 'unavailable' } as never)
  watcher.setRoom('1')
  await seconds(0)
  machine.observe.mockRejectedValueOnce(new Error('busy'))
  await seconds(30)
  // The first call is answered with `unavailable`, the second rejects and the third succeeds. The
  // rest of the 30 seconds must bring no fourth call.
  expect(machine.observe.mock.calls).toEqual(Array(3).fill([{ targets: [] }]))
})

test('nothing is told of another account’s games', async () => {
  const { machine, watcher, told } = watch()
  machine.rows = [blocks, isles]
  watcher.setRoom('1')
  await seconds(0)
  told()
  machine.rows = [isles]
  // At 6 seconds the scan has noticed the end, but the wait before the crash lookup is still
  // running. The account changes within that gap.
  await seconds(6)
  // One game has ended, and its crash record is awaited. The other game is still running.
  machine.owner = null
  expect(watcher.current()).toEqual([])
  watcher.setRoom(null)
  await seconds(60)
  // The lookup is skipped too, not just its trace, and no timer is left although the other game
  // still runs.
  expect([told(), machine.crash.mock.calls.length, vi.getTimerCount()]).toEqual([[], 0, 0])
})

test('scans never overlap, and one that fails says why', async () => {
  const { machine, watcher } = watch()
  let answer = (_rows: (typeof blocks)[]) => {}
  // This scan stays open until the test calls `answer`, so 30 seconds pass with a single call to
  // `list`.
  machine.list.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)))
  watcher.setRoom('1')
  await seconds(30)
  expect(machine.list).toHaveBeenCalledTimes(1)
  expect(watcher.diagnosticState()).toMatchObject({
    reason: 'awaiting_room_scan',
    query_in_flight: true,
    stale: true,
  })
  watcher.setRoom('2')
  answer([blocks])
  await seconds(0)
  // The scan was started for the previous room, so its result says nothing about this one.
  expect([watcher.current(), watcher.diagnosticState().reason]).toEqual([[], 'awaiting_room_scan'])
  // The error has the form that Node gives for a child process killed by a signal, as happens at a
  // timeout.
  machine.list.mockRejectedValue(Object.assign(new Error(), { code: null, killed: true, signal: 'SIGTERM' }))
  await seconds(10)
  expect(watcher.diagnosticState()).toMatchObject({
    status: 'unavailable',
    reason: 'process_query_failed',
    query_terminated: true,
    termination_signal: 'SIGTERM',
    consecutive_failures: 2,
  })
  watcher.dispose()
  expect(vi.getTimerCount()).toBe(0)
})

test('a Mac’s programs match by their exact name', async () => {
  const { machine, watcher, told } = watch({ platform: 'darwin' })
  // `Blocks.exe` differs from the key `blocks.exe` in one capital, so only `isles.exe` is told.
  machine.rows = [blocks, isles]
  watcher.setRoom('1')
  await seconds(0)
  expect(told()).toMatchObject([{ pid: 8 }])
})
