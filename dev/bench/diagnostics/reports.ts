/*
 * Puts the reporter, the journal, the spool and the quality capture under constant trouble and
 * measures the load. Timers on the day's clock feed in bad samples and failed joins, and also
 * drive the mocked timers of the process, so both clocks advance together. Reports pass through
 * the spool to a scripted `fetch`, which unpacks and counts them. The spool's work on real files
 * is held, so no simulated time passes while it runs. Peaks and pauses collect in shared variables
 * that `lines` prints.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { mock } from 'node:test'
import { gunzipSync } from 'node:zlib'
import type { OverlayJoinReport, OverlayState } from '../../../bridge'
import type { DiagnosticContext } from '../../../main/diagnostics/context'
import { createIncidentJournal } from '../../../main/diagnostics/records/incident-journal'
import { createAutoDiagnosticsReporter } from '../../../main/diagnostics/reports/automatic-reporter'
import { createFeedbackSpool, type FeedbackSpool } from '../../../main/diagnostics/reports/feedback-spool'
import { createQualityWindowCapture } from '../../../main/diagnostics/reports/quality-window'
import { teammate } from '../../../main/overlay/scripted-network.fixture'
import { median } from '../measure/median'
import type { Day, Service } from './day'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const PLAYERS = 8
const LOG_LINES = 12_000

/**
 * The figures fit together: 35 of 40 received means 12.5 % lost.
 */
const bad = { rtt_ms: 140, p95_ms: 320, jitter_ms: 60, loss_pct: 12, up_loss_pct: 10, sent: 40, received: 35 }
const quality = { anchor: bad, node: bad, listening: true }

const kib = (bytes: number) => `${Math.round(bytes / 1024)} KiB`

/**
 * Starts the automatic reports, with as much trouble as can happen: the room loses packets all day, and its network
 * fails every few minutes. From the 8th to the 10th hour, the platform can't be reached.
 */
export function reportTrouble({ clock, room, history, hold }: Day): Service {
  // These services don't use `clock`, but the clock and the timers of the process, so both are simulated.
  mock.timers.enable({ apis: ['Date', 'setInterval', 'setTimeout'], now: clock.wall() })
  // Hours are counted from here, so the outage doesn't depend on where the clock stood at the
  // start.
  const start = clock.now()
  const folder = mkdtempSync(path.join(tmpdir(), 'vostrala-bench-'))
  const account = { directory: path.join(folder, '7'), key: '7' }
  const logPaths = { helper: path.join(folder, 'helper.log'), netcore: path.join(folder, 'netcore.log') }
  // The numbers differ from line to line but are the same in each run: index 1 gives "7919 peer
  // 39193 answered". Equal lines would compress far better and make the reports look too small.
  const line = (_: unknown, index: number) => `${index * 7919} peer ${(index * 104_729) % 65_536} answered`
  const log = Array.from({ length: LOG_LINES }, line).join('\n')
  for (const file of Object.values(logPaths)) writeFileSync(file, log)

  // Counts a file that hasn't been written yet as 0 bytes.
  const sizeOf = (name: string) =>
    statSync(path.join(account.directory, name), { throwIfNoEntry: false })?.size ?? 0
  const most = { spool: 0, journal: 0, pending: 0, report: 0 }
  const pauses: number[] = []
  let [reports, windows] = [0, 0]

  const online = { id: 'online', token: 'the-token' }
  // A function, because it reads `journal`, which is declared further down. It must not be called
  // before that line has run.
  const context = () =>
    ({
      version: '1.0.0',
      apiOrigin: 'https://api',
      secrets: () => [online.token],
      session: () => online,
      networkHistory: history.snapshot.bind(history),
      helper: async () => ({ host: { pid: 1 }, quality_history: { samples: history.snapshot().samples } }),
      relayEndpoints: () => [],
      resourceDir: folder,
      clientResourceDir: folder,
      appArchive: logPaths.helper,
      platform: 'linux',
      run: async () => ({ error: null, stdout: '', stderr: '' }),
      persistentHistory: journal.snapshot,
      environment: async () => ({}),
      helperService: {
        logPaths,
        lifecycle: { helperLifecycleHistory: () => [] },
        serviceState: async () => ({}),
        traces: { readHelperCommandTraces: async () => null },
        probes: { optionalProbeFailures: () => [] },
      },
      async fetch(_url: string, { body }: { body: Buffer }) {
        // The start of the outage is included and its end is not: a request at 8.0 hours fails,
        // one at 10.0 hours gets through. Throwing in this async function rejects the promise, as
        // a real `fetch` does without a network.
        const hour = (clock.now() - start) / HOUR
        if (hour >= 8 && hour < 10) throw new Error('offline')
        const report = JSON.parse(gunzipSync(body).toString())
        reports += 1
        windows += report.network_history.automatic_quality_windows.length
        // This is the compressed size, as sent, not the size of the JSON.
        most.report = Math.max(most.report, body.length)
        return Response.json({ id: report.report_id })
      },
    }) as unknown as DiagnosticContext

  const accounts = { scope: () => account, scopeExists: () => true }
  const journal = createIncidentJournal(accounts, clock.wall)
  const made = createFeedbackSpool({ ...accounts, context })
  // The same spool, but these three calls are held, so the clock waits for them. The reporter and
  // the capture must get this one: with `made`, simulated hours could pass during a single write.
  const spool: FeedbackSpool = {
    ...made,
    enqueueEvidence: (...entry) => hold(made.enqueueEvidence(...entry)),
    completeEvidence: (...addition) => hold(made.completeEvidence(...addition)),
    resume: () => hold(made.resume()),
  }
  const reporter = createAutoDiagnosticsReporter({ context, journal, spool })
  const state: OverlayState = { ...room, quality }
  const capture = createQualityWindowCapture({
    spool,
    context,
    history: (roomId) => history.snapshot(roomId),
    identity: () => ({
      account: account.key,
      session: online.id,
      token: online.token,
      room: room.roomId,
      epoch: room.epoch,
      core: 'core',
    }),
  })

  /** Records how long `run` blocks the main process. A run of up to 1 ms has reported nothing and isn't counted. */
  function time(run: () => void) {
    // `performance` isn't among the mocked APIs, so this measures real time. Only the synchronous
    // part of `run` counts, as nothing here waits for a promise.
    const before = performance.now()
    run()
    const pause = performance.now() - before
    if (pause > 1) pauses.push(pause)
  }
  const peers = Array.from({ length: PLAYERS }, (_, index) => ({
    ...teammate,
    virtualIp: `10.20.0.${index + 2}`,
  }))
  const sample = {
    virtualIp: room.virtualIp,
    transportConnected: true,
    coreAttemptId: 'core',
    localPeerRef: '1',
    peers,
    rxBytes: 1,
    txBytes: 1,
  }
  const join = (outcome: OverlayJoinReport['outcome']) =>
    time(() =>
      reporter.report({
        roomId: room.roomId!,
        provider: 'zivevu',
        outcome,
        rung: 0,
        rungName: 'direct',
        elapsedMs: 20_000,
        errorClass: 'timeout',
        diagnostics: [],
      }),
    )

  history.begin(room.roomId!)
  // The first timer moves the mocked timers on by the second that has just passed on the day's
  // clock. Without it, timeouts and intervals inside the services would never fire.
  const stops = [
    clock.every(SECOND, () => mock.timers.tick(SECOND)),
    clock.every(2 * SECOND, () => {
      // The sample goes into the history before the capture sees the record made from it. Both
      // stay outside `time`, so the pause is that of the capture alone.
      history.sample(sample, state)
      const record = history.roomQuality(sample, state, room.roomId!, room.epoch!, peers[0]!.virtualIp, false)
      time(() => capture.observe(record!))
    }),
    clock.every(5 * MINUTE, () => join('failed')),
    clock.every(7 * MINUTE, () => join('online')),
    clock.every(MINUTE, () => void spool.resume()),
    clock.every(10 * MINUTE, () => {
      // `snapshot` isn't among the wrapped calls, so it is held here.
      void hold(made.snapshot()).then(({ pending }) => {
        most.pending = Math.max(most.pending, Number(pending))
      })
      // The sizes are read every ten minutes, so each peak is the largest of these readings.
      most.spool = Math.max(most.spool, sizeOf('feedback-diagnostics.json'))
      most.journal = Math.max(most.journal, sizeOf('diagnostics.json'))
    }),
  ]

  return {
    lines: () => [
      `reports sent: ${reports} with ${windows} quality windows, the largest of ${kib(most.report)}`,
      `waiting for the platform: at most ${most.pending} entries in ${kib(most.spool)}; the journal: at most ${kib(most.journal)}`,
      `a failure or a bad moment holds the main process up for ${median(pauses).toFixed(0)} ms`,
    ],
    // The day's timers stop first, because their callbacks tick the mocked timers and read the
    // folder. Real timers return before the folder is deleted.
    stop() {
      for (const stop of stops) stop()
      capture.dispose()
      mock.timers.reset()
      rmSync(folder, { recursive: true })
    },
  }
}
