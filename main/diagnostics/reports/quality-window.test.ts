/*
 * Tests the capture of bad network moments with a fake clock, a mocked spool and a mocked helper,
 * along with the two functions it relies on: the anomaly check and the projection of the helper's
 * state. Most cases use `start`, feed in measurements through `observe`, move the clock, and then
 * look at what was written to the spool.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OverlayQualityRecord } from '../../../bridge'
import type { OverlayHistorySnapshot } from '../../overlay'
import { createQualityWindowCapture } from './quality-window'
import { isQualityAnomalous } from './quality/anomaly'
import { projectHelperSnapshot } from './quality/helper-projection'

const MINUTE = 60_000

// The fake clock drives both the window's timer and `Date.now()`, on which the pauses between
// windows depend.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const side = (sent: number, received: number, loss_pct: number | null, p95_ms: number | null) =>
  ({ sent, received, loss_pct, p95_ms }) as OverlayQualityRecord['anchor']

// The rows sit on both sides of the limits: 20 probes count but 19 don't, and a delay of 350
// counts but 349 doesn't. Receiving 31 answers to 30 probes makes the measurement unusable.
test.each([
  ['heavy loss', side(20, 17, 15, null), true],
  ['too few probes', side(19, 9, 50, null), false],
  ['heavy delay', side(30, 30, 9, 350), true],
  ['some delay', side(30, 30, 9, 349), false],
  ['delay of too few answers', side(30, 19, 9, 900), false],
  ['more answers than probes', side(30, 31, 50, 900), false],
  ['no measurement', null, false],
])('%s', (_case, measured, isAnomalous) => {
  expect(isQualityAnomalous(measured)).toBe(isAnomalous)
})

function start() {
  const now = { account: '7', session: 'online', token: 'token', room: '1', epoch: 3, core: 'core' }
  // Matches `now` in room, epoch and core, and its node side loses 25 % of 40 probes, so an
  // unchanged record opens a window.
  const record = { room_id: '1', epoch: 3, core_attempt_id: 'core', anchor: null, node: side(40, 30, 25, 90) }
  const spool = {
    enqueueEvidence: vi.fn(async (..._args: unknown[]): Promise<string | null> => 'entry'),
    completeEvidence: vi.fn(async (..._args: unknown[]) => {}),
    resume: vi.fn(async () => {}),
  }
  const helper = vi.fn(async () => ({ status: 'present', captured_at: 'then' }))
  const capture = createQualityWindowCapture({
    spool,
    context: () => ({ helper }) as never,
    history: (room) => ({ of: room }) as never as OverlayHistorySnapshot,
    // A copy each time, so that an open window keeps the identity it began with when a test
    // changes `now`.
    identity: () => ({ ...now }),
  })
  async function observe(more = {}) {
    capture.observe({ ...record, ...more } as OverlayQualityRecord)
    // Moves no time, but lets the promises that `observe` started run on.
    await vi.advanceTimersByTimeAsync(0)
  }
  return { now, spool, helper, capture, observe }
}

test('a bad moment is captured for a minute, and the next one 15 minutes later at the earliest', async () => {
  const { spool, observe } = start()
  await observe()
  expect(spool.enqueueEvidence.mock.calls).toMatchObject([
    ['quality_window', '1', { status: 'collecting', trigger: { epoch: 3 } }, { of: '1' }, 75_000],
  ])
  const state = { status: 'present', captured_at: 'then' }
  // The first helper state is added with `isReady` false, so the entry goes on waiting for the end
  // of the window.
  expect(spool.completeEvidence.mock.calls).toMatchObject([
    ['entry', { helper_before: state }, undefined, false],
  ])
  // Ignored, because a window is still open.
  await observe()
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(spool.completeEvidence.mock.lastCall).toMatchObject([
    'entry',
    { status: 'complete', reason: 'elapsed', helper_before: state, helper_after: state },
    { of: '1' },
  ])
  expect(spool.resume).toHaveBeenCalledOnce()
  // 14 minutes after the start, still within the spacing of 15; one more minute allows the next
  // window.
  await vi.advanceTimersByTimeAsync(13 * MINUTE)
  await observe()
  expect(spool.enqueueEvidence).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(MINUTE)
  await observe()
  expect(spool.enqueueEvidence).toHaveBeenCalledTimes(2)
})

// Each row changes one field, so that each of the three comparisons is tested alone.
test.each([
  ['another room', { room_id: '2' }],
  ['an earlier lease', { epoch: 2 }],
  ['an earlier core', { core_attempt_id: 'old' }],
])('a measurement of %s opens nothing', async (_case, more) => {
  const { spool, observe } = start()
  await observe(more)
  expect(spool.enqueueEvidence).not.toHaveBeenCalled()
})

test('a room that changes ends the window at once; a sign-out writes nothing more', async () => {
  const { now, spool, capture, observe } = start()
  await observe()
  // Nothing has changed yet, so this call must leave the window open.
  capture.stateChanged()
  now.epoch = 4
  capture.stateChanged()
  await vi.advanceTimersByTimeAsync(0)
  expect(spool.completeEvidence.mock.lastCall![1]).toMatchObject({
    status: 'interrupted',
    helper_after: { status: 'unavailable', reason: 'generation_changed' },
  })

  // Gets past the spacing, so that a second window can open for epoch 4.
  await vi.advanceTimersByTimeAsync(15 * MINUTE)
  await observe({ epoch: 4 })
  spool.completeEvidence.mockClear()
  // Another token means another session: the window closes without a write, and its timer is gone
  // too.
  now.token = 'another'
  capture.stateChanged()
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(spool.completeEvidence).not.toHaveBeenCalled()
})

test('a clock that is set back doesn’t hold the next window up', async () => {
  const { spool, observe } = start()
  const now = Date.now()
  // The window opened here blocks the next until 75 minutes after `now`. Back at `now`, that is
  // further ahead than a pause can last, so it must not count.
  vi.setSystemTime(now + 60 * MINUTE)
  await observe()
  await vi.advanceTimersByTimeAsync(MINUTE)
  vi.setSystemTime(now)
  await observe()
  expect(spool.enqueueEvidence).toHaveBeenCalledTimes(2)
})

test('a full spool is not asked again with every measurement', async () => {
  const { spool, observe } = start()
  // Null stands for a refused entry, after which the pause is one minute instead of 15.
  spool.enqueueEvidence.mockResolvedValue(null)
  for (let count = 0; count < 3; count++) await observe()
  expect(spool.enqueueEvidence).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(MINUTE)
  await observe()
  expect(spool.enqueueEvidence).toHaveBeenCalledTimes(2)
})

test('a helper that is gone is said to be', async () => {
  const { spool, helper, observe } = start()
  helper.mockRejectedValue(new Error('组网服务未运行'))
  await observe()
  const helper_before = { status: 'unavailable', reason: 'helper_unavailable' }
  expect(spool.completeEvidence.mock.lastCall![1]).toEqual({ helper_before })
})

test('of the helper’s state only this run of the core stays, and little of it', () => {
  const samples = (more: object) =>
    Array.from({ length: 40 }, (_, index) => ({ index, attempt_id: 'core', ...more }))
  const quality = (more = {}) => {
    const others = [{ attempt_id: 'old' }]
    const snapshot = { quality_history: { status: 'present', samples: [...others, ...samples(more)] } }
    return projectHelperSnapshot(snapshot, 'core').quality_history
  }
  // Of the 40 samples of this run, the first and the last two stay, and 37 are counted as dropped.
  // The sample of the old run isn't counted.
  expect(quality()).toMatchObject({
    samples: [{ index: 0 }, { index: 38 }, { index: 39 }],
    projection_dropped: 37,
  })
  // Samples with routes have a larger allowance: 16 stay and 24 are dropped.
  expect(quality({ routes: [] })).toMatchObject({ samples: { length: 16 }, projection_dropped: 24 })

  const processes = [
    { role: 'helper' },
    { role: 'core', attempt_id: 'core' },
    { role: 'core', attempt_id: 'old' },
  ]
  // The second sample holds only the old core's process, so it must vanish as a whole.
  const process_resource_history = { samples: [{ processes }, { processes: processes.slice(2) }] }
  const host = { pid: 5, core_lifecycle: processes, process_resource_history }
  expect(projectHelperSnapshot({ host }, 'core')).toMatchObject({
    helper: { pid: 5 },
    core_lifecycle: [processes[1]],
    process_resource_history: { samples: [{ processes: processes.slice(0, 2) }] },
  })
  expect(projectHelperSnapshot(null, null)).toEqual({ status: 'unavailable' })
})
