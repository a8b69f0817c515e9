/*
 * Drives the reporter with stubbed context, journal and spool, and checks what it queues, for
 * which room and how often. `start` builds a fresh reporter, and its `now` object holds what the
 * stubs answer, so a test can change the session or history between calls. Two tables need less:
 * one passes evidence straight to the check for discovery, the other sends ratings without a
 * room's outcome. Time is faked throughout, because the spacing of reports depends on the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OverlayFinding, OverlayJoinReport } from '../../../bridge'
import type { DiagnosticContext } from '../context'
import { createAutoDiagnosticsReporter } from './automatic-reporter'
import { discoveryEvidenceEligible } from './automatic/discovery-evidence'

const MINUTE = 60_000

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function start() {
  const now = {
    session: { id: 'online', token: 'token' },
    incident: 'incident' as string | null,
    connect: {} as object,
    events: [] as object[],
  }
  // The answer decides whether a recovery is reported: null means that the journal has no incident
  // for it.
  const journal = { record: vi.fn(async (_kind: string, _fields: object, _history?: object) => now.incident) }
  const spool = {
    enqueue: vi.fn(async (_rating: object, _history: object) => {}),
    enqueueEvidence: vi.fn(async (_kind: string, _roomId: string, _data: object, _history: object) => null),
    resume: vi.fn(async () => {}),
  }
  const context = () => ({
    session: () => now.session,
    networkHistory: (room = 'all') => ({ room, events: now.events }),
    helperService: {
      lifecycle: {
        // The `core_stop` entry comes after the connection on purpose. A reporter that took the
        // newest entry instead of the last `connect` would miss the error code.
        helperLifecycleHistory: () => [{ stage: 'connect', ...now.connect }, { stage: 'core_stop' }],
      },
    },
  })
  const reporter = createAutoDiagnosticsReporter({
    context: context as never as () => DiagnosticContext,
    journal,
    spool,
  })
  /** Returns the kind and the room of each queued entry. */
  const queued = () => spool.enqueueEvidence.mock.calls.map(([kind, room]) => `${kind} ${room}`)
  const data = () => spool.enqueueEvidence.mock.lastCall![2]
  async function join(
    roomId: string,
    outcome: OverlayJoinReport['outcome'],
    more: Partial<OverlayJoinReport> = {},
  ) {
    reporter.report({
      roomId,
      outcome,
      errorClass: 'timeout',
      elapsedMs: 9,
      diagnostics: [],
      ...more,
    } as OverlayJoinReport)
    // `report` returns nothing to wait for. Advancing by zero lets its pending promises run before
    // the test looks at the calls.
    await vi.advanceTimersByTimeAsync(0)
  }
  return { now, journal, spool, reporter, queued, data, join }
}

test('one failed join in 15 minutes is queued, and a room that keeps failing beside it', async () => {
  const { journal, spool, queued, data, join } = start()
  // Room 1 takes the turn with its first failure. Its third doesn't count as urgent, because the
  // room was already reported, and room 2 has only reached two.
  for (const room of ['1', '1', '1', '2', '2']) await join(room, 'failed')
  expect(queued()).toEqual(['join_failure 1'])
  // The third failure of room 2 passes the spacing, since that room hasn't been reported yet.
  await join('2', 'failed')
  expect(queued()).toEqual(['join_failure 1', 'join_failure 2'])
  expect(data()).toMatchObject({ roomId: '2', consecutive_failures: 3, at: expect.any(String) })
  // The queued report carries the history of its own room, while the journal below gets the
  // history of all rooms.
  expect(spool.enqueueEvidence.mock.lastCall![3]).toMatchObject({ room: '2' })
  expect(spool.resume).toHaveBeenCalledTimes(2)
  // The spacing limits only the reports: all six failures reach the journal, though two were
  // queued.
  expect(journal.record).toHaveBeenCalledTimes(6)
  expect(journal.record.mock.lastCall).toMatchObject([
    'failure',
    { room_id: '2', error_class: 'timeout' },
    { room: 'all' },
  ])

  // The pause has just ended here, so the next failure can be queued without being urgent. Coming
  // online in between resets the room's count, which is why it is 1 again and not 4.
  await vi.advanceTimersByTimeAsync(15 * MINUTE)
  await join('2', 'online')
  await join('2', 'failed')
  expect(data()).toMatchObject({ consecutive_failures: 1 })
})

test('a clock that is set back doesn’t hold the next report up', async () => {
  const { queued, join } = start()
  const now = Date.now()
  // The first report sets the next turn to 75 minutes after `now`. With the clock back at `now`,
  // that is further away than the spacing of 15 minutes can explain, so it isn't obeyed. The
  // second failure then sets a proper pause, which stops the third.
  vi.setSystemTime(now + 60 * MINUTE)
  await join('1', 'failed')
  vi.setSystemTime(now)
  await join('1', 'failed')
  await join('1', 'failed')
  expect(queued()).toEqual(['join_failure 1', 'join_failure 1'])
})

test('a room that comes back is queued when it had failed before, and for the same login', async () => {
  const { now, queued, data, join } = start()
  // Without an incident the recovery isn't queued and uses up no turn, so the later ones are still
  // free to go.
  now.incident = null
  await join('1', 'online')
  now.incident = 'incident'
  // Not awaited yet: the reporter has read the session's id and is waiting for the journal. The
  // change of session below falls into that wait.
  const joined = join('1', 'online')
  now.session = { id: 'another', token: 'token' }
  await joined
  expect(queued()).toEqual([])
  // The first of these two is queued. The second comes within 15 minutes and is dropped.
  await join('1', 'online')
  await join('1', 'online')
  expect(queued()).toEqual(['join_recovery 1'])
  expect(data()).toMatchObject({ incident_id: 'incident', room_id: '1', elapsed_ms: 9 })
})

const finding = { code: 'no_adapter', severity: 'warn', message: 'x', fixable: true } satisfies OverlayFinding
// Each row gives the helper's findings, the fields of the last connection, the events, and the
// findings expected. In the third row the finding without a code is ignored, and `http` is skipped
// because it says nothing about a join, so `rung_timeout` is the newest event that counts.
test.each([
  ['the helper found', [finding], {}, [], [finding]],
  [
    'the connection shows',
    [],
    { error_code: 'ETIMEDOUT' },
    [],
    [{ message: '组网服务连接阶段失败（ETIMEDOUT）', fixable: true }],
  ],
  [
    'the last events tell',
    [{ ...finding, code: undefined as never }],
    {},
    [{ kind: 'core_exited' }, { kind: 'rung_timeout', error_class: 'timeout' }, { kind: 'http' }],
    [{ message: '最近事件 rung_timeout（timeout）', fixable: false }],
  ],
  ['nobody knows', [], {}, [], [{ code: 'helper_unavailable', severity: 'error', fixable: true }]],
])('a failure is explained by what %s', async (_case, diagnostics, connect, events, findings) => {
  const { now, data, join } = start()
  Object.assign(now, { connect, events })
  await join('1', 'failed', { diagnostics, errorClass: 'helper_unavailable' })
  // The arrays must have the same length, so this also proves that no second explanation was
  // added.
  expect(data()).toMatchObject({ diagnostics: findings })
})

/**
 * Good enough to be left out: a score of 3 isn't low and a network score of 5 is the best. Each
 * row below changes just what it tests.
 */
const rating = { ratingId: 1, roomId: 2, score: 3, networkScore: 5, linkMode: 'p2p', latencyMs: null }
// The rows that are refused for a bad field also have a score of 1, so it can only be that field
// which stops them. The long date has 19 characters and 30 spaces, 49 in all, one more than
// allowed.
test.each([
  ['fine', {}, false],
  ['a bad host', { score: 2 }, true],
  ['a network that is not perfect', { networkScore: 4, score: undefined }, true],
  ['with a comment', { hasComment: true, submittedAt: '2026-05-01T10:00:00Z' }, true],
  ['no room', { score: 1, roomId: 0 }, false],
  ['no such score', { score: 1, networkScore: 6 }, false],
  ['no latency', { score: 1, latencyMs: undefined }, false],
  ['a strange way', { score: 1, linkMode: 'p2p/x' }, false],
  ['a long date', { score: 1, submittedAt: `2026-05-01T10:00:00${' '.repeat(30)}` }, false],
])('a rating: %s', async (_case, more, isQueued) => {
  const { spool, reporter } = start()
  reporter.rating({ ...rating, ...more, unknown: 'x' })
  await vi.advanceTimersByTimeAsync(0)
  // A missing score is expected as null, and the field `unknown` must not come through.
  const { score = null, ...others } = { ...rating, ...more }
  expect(spool.enqueue.mock.calls).toEqual(
    isQueued ? [[{ ...others, score }, expect.objectContaining({ room: '2' })]] : [],
  )
})

/**
 * Builds a helper result with a single failed check.
 */
const probe = (fields: object) => ({ helper: { checks: [{ status: 'fail', ...fields }] } })
test.each([
  ['discovery was seen', { helper: { game_discovery: { status: 'present' } } }, true],
  ['it was seen later', { game_discovery_followup: { game_discovery: { status: 'present' } } }, true],
  ['the game changed its ports', { game_discovery_followup: {}, selected_ports_changed: true }, true],
  ['a probe to the player failed', probe({ layer: '单播 UDP' }), true],
  ['packets were sent in vain', probe({ data: { sent: 3 } }), true],
  ['a probe of some kind failed', probe({ data: { kind: 'broadcast' } }), true],
  ['the machine’s own routes are wrong', probe({ layer: '路由', data: { sent: 3 } }), false],
  ['a check failed without a word', probe({ data: {} }), false],
  ['nothing was collected', undefined, false],
])('an observation is told of when %s', (_case, evidence, isTold) => {
  expect(discoveryEvidenceEligible(evidence)).toBe(isTold)
})

test('one observation in 15 minutes is queued', async () => {
  const { reporter, queued } = start()
  const observation = { room_id: '3', evidence: { helper: { game_discovery: { status: 'present' } } } }
  // Both calls run without a wait between them. The turn is taken before the first await, so the
  // second already finds it gone.
  for (let count = 0; count < 2; count++) reporter.discovery(observation)
  await vi.advanceTimersByTimeAsync(15 * MINUTE)
  reporter.discovery(observation)
  expect(queued()).toEqual(['discovery 3', 'discovery 3'])
})
