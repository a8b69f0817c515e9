import { randomUUID } from 'node:crypto'
import { networkTestStageKeys, type NetworkTestReport, type OnlineSession } from '../../../bridge'
import { refuse } from '../../ipc/registry'
import { withinLimit } from '../../system/time-limit'
import { isPausedUntil } from '../paused-until'
import { uploadDiagnosticReport } from '../reports/upload'
import type { Fields } from '../shapes'
import { runIsolatedTest, type IsolatedTest, type TestSurroundings } from './isolated-test'

const LIMIT_MS = 240_000
const WATCH_MS = 200
const KEPT_MS = 30 * 60_000
const UPLOAD_PAUSE_MS = 60_000
const MOST_UPLOADS = 3
const MOST_PENDING = 4

/** A test belongs to the page that started it; `owner` is that page's id. */
export interface NetworkTestRunner {
  /** Whether a test is running or a report is being uploaded. */
  busy(): boolean
  /** Whether the test has set up a network, or may have done so. */
  holdsNetwork(): boolean
  start(owner: number): NetworkTestReport
  currentReport(owner: number): NetworkTestReport | null
  read(owner: number, id: string): NetworkTestReport
  cancel(owner: number, id?: string): void
  retryUpload(owner: number, id: string): Promise<NetworkTestReport>
  resumeUploads(): Promise<void>
  snapshot(): Fields | null
}

interface Deps extends TestSurroundings {
  session: () => OnlineSession | null
  /** Whether the machine's network is needed for something else, so that no test may run. */
  occupied: () => boolean
  upload?: typeof uploadDiagnosticReport
}

interface NetworkTest extends IsolatedTest {
  owner: number
  ending: AbortController
  uploads: number
  nextUploadAt: number
}

function createTest(owner: number, login: OnlineSession): NetworkTest {
  const ending = new AbortController()
  return {
    owner,
    login: { ...login },
    ending,
    signal: ending.signal,
    uploads: 0,
    nextUploadAt: 0,
    report: {
      id: randomUUID(),
      started_at: new Date().toISOString(),
      state: 'running',
      outcome: 'incomplete',
      purpose: 'isolated_network_synthetic_test',
      stages: networkTestStageKeys.map((key) => ({ key, status: 'pending' })),
      upload: { status: 'pending' },
    },
  }
}

function publicReport({ report }: NetworkTest): NetworkTestReport {
  const { id, started_at, finished_at, state, outcome, stages, upload } = report
  return structuredClone({ id, started_at, finished_at, state, outcome, stages, upload })
}

/** The tests that may still have a network. */
const underWay = new Set<Promise<void>>()

/**
 * Called at sign-out and at quit, which end every running test. Waits until the tests have returned their networks.
 * Without the online session a network can't be returned, and the account couldn't test again for minutes.
 */
export const settleNetworkTests = (limitMs: number): Promise<unknown> =>
  withinLimit(limitMs, Promise.allSettled(underWay), undefined)

const isExpired = ({ report }: NetworkTest) => Date.parse(report.started_at) < Date.now() - KEPT_MS
const endState = ({ signal }: NetworkTest) => (signal.aborted ? 'cancelled' : 'done')

/** Tests outside of any room whether this machine can set up a network. The report of each test is uploaded. */
export function createNetworkTestRunner(deps: Deps): NetworkTestRunner {
  const { session, occupied, diagnostics, upload = uploadDiagnosticReport } = deps
  /** The tests whose upload has failed, by the test's id, the oldest first. */
  const pendingUploads = new Map<string, NetworkTest>()
  let current: NetworkTest | null = null
  let uploading = false

  function holdsNetwork() {
    const state = current?.report.state
    return state === 'running' || state === 'stopping'
  }
  const busy = () => uploading || holdsNetwork() || current?.report.state === 'uploading'

  function isSignedIn({ login }: NetworkTest) {
    const now = session()
    return now?.id === login.id && now.token === login.token
  }

  /** Ends a running test early. Does nothing once the test has cleaned up, because an upload can't be stopped. */
  function end({ report, ending }: NetworkTest) {
    if (report.state !== 'running') return
    report.state = 'stopping'
    ending.abort()
  }

  /** Returns the last test. Null: there is none, it is too old, or its account isn't signed in. */
  function known(): NetworkTest | null {
    if (current && !busy() && isExpired(current)) current = null
    return current && isSignedIn(current) ? current : null
  }

  function find(owner: number, id: string): NetworkTest {
    const test = known()
    return test?.owner === owner && test.report.id === id ? test : refuse('联网测试不存在或账号已切换')
  }

  function postpone(test: NetworkTest) {
    test.nextUploadAt = Date.now() + UPLOAD_PAUSE_MS
    pendingUploads.set(test.report.id, test)
    if (pendingUploads.size > MOST_PENDING) pendingUploads.delete([...pendingUploads.keys()][0]!)
  }

  async function deliver(test: NetworkTest) {
    const { report } = test
    if (!isSignedIn(test)) refuse('账号已切换')
    uploading = true
    test.uploads += 1
    pendingUploads.delete(report.id)
    report.state = 'uploading'
    report.upload = { status: 'uploading' }
    try {
      const context = diagnostics()
      const history = { ...context.networkHistory(), network_test: { ...report } }
      const { id, warnings } = await upload(`联网测试：${report.id}`, {
        ...context,
        networkHistory: () => history,
      })
      report.upload = isSignedIn(test)
        ? { status: 'uploaded', report_id: id, warnings }
        : { status: 'skipped' }
    } catch {
      report.upload = { status: 'failed', retries: isSignedIn(test) && test.uploads < MOST_UPLOADS }
      if (report.upload.retries) postpone(test)
    } finally {
      uploading = false
      report.state = endState(test)
    }
  }

  async function carryOut(test: NetworkTest) {
    const limit = setTimeout(end, LIMIT_MS, test)
    const watch = setInterval(() => {
      if (!isSignedIn(test) || occupied()) end(test)
    }, WATCH_MS)
    const run = runIsolatedTest(test, deps)
    underWay.add(run)
    try {
      await run
    } finally {
      underWay.delete(run)
      clearTimeout(limit)
      clearInterval(watch)
    }
    if (isSignedIn(test)) return deliver(test)
    test.report.upload = { status: 'skipped' }
    test.report.state = 'cancelled'
  }

  return {
    busy,
    holdsNetwork,

    start(owner) {
      if (busy()) refuse('已有联网测试正在进行')
      const login = session() ?? refuse('请先登录后进行联网测试')
      if (occupied()) refuse('请先退出房间，再开始独立联网测试')
      deps.overlay.resetDiagnostics()
      const test = createTest(owner, login)
      current = test
      carryOut(test).catch((error: unknown) => {
        console.error('[network-test]', error)
        Object.assign(test.report, { state: 'done', outcome: 'incomplete', upload: { status: 'failed' } })
      })
      return publicReport(test)
    },

    currentReport(owner) {
      const test = known()
      return test?.owner === owner ? publicReport(test) : null
    },

    read: (owner, id) => publicReport(find(owner, id)),

    cancel(owner, id) {
      if (current?.owner === owner && (id === undefined || id === current.report.id)) end(current)
    },

    async retryUpload(owner, id) {
      const test = find(owner, id)
      if (busy() || test.report.upload.status !== 'failed') refuse('当前报告无需重新上传')
      await deliver(test)
      return publicReport(test)
    },

    async resumeUploads() {
      for (const [id, test] of pendingUploads)
        if (!isSignedIn(test) || isExpired(test)) pendingUploads.delete(id)
      if (busy()) return
      const due = [...pendingUploads.values()].find(
        ({ nextUploadAt }) => !isPausedUntil(nextUploadAt, UPLOAD_PAUSE_MS),
      )
      if (due) await deliver(due)
    },

    snapshot() {
      const test = known()
      return test && { ...structuredClone(test.report) }
    },
  }
}
