import { randomUUID } from 'node:crypto'
import type {
  DeepDiagnosticsCheck,
  DeepDiagnosticsOptions,
  DeepDiagnosticsReport,
  OnlineSession,
  OverlayState,
} from '../../../bridge'
import type { HelperManager } from '../../helper'
import { isRecord, isText } from '../../ipc/read'
import { refuse } from '../../ipc/registry'
import { limitedSignal } from '../../system/time-limit'
import { windowsNetworkSnapshot } from '../evidence/network/windows-network'
import { redactObject } from '../redact'
import type { Fields, RoomRecord } from '../shapes'
import { stepsToPlatform } from './reachability'

const LIMIT_MS = 75_000
const WATCH_MS = 250
const STEP_LIMIT_MS = 5000
const MOST_HELPER_BYTES = 131_072
const KEPT_MS = 30 * 60_000
const MOST_KEPT = 4

/** A run belongs to the page that started it; `owner` is that page's id. */
export interface DeepDiagnosticsRunner {
  busy(): boolean
  start(owner: number, options: DeepDiagnosticsOptions): DeepDiagnosticsReport
  read(owner: number, id: string): DeepDiagnosticsReport
  cancel(owner: number, id?: string): void
  snapshot(): RoomRecord[]
}

interface Deps {
  origin: string
  session: () => OnlineSession | null
  room: () => OverlayState
  helper: HelperManager['deepDiagnostics']
  secrets: () => string[]
}

interface Run {
  owner: number
  login: OnlineSession
  ending: AbortController
  report: DeepDiagnosticsReport
}

function readOptions(options: unknown): DeepDiagnosticsOptions {
  if (!isRecord(options)) return refuse('诊断选项无效')
  const { capture, peerIp, sharedTestId } = options
  if (typeof capture !== 'boolean' || (peerIp !== undefined && !isText(peerIp))) return refuse('诊断选项无效')
  if (sharedTestId === undefined) return { capture, peerIp }
  return isText(sharedTestId) && /^[\w-]{1,64}$/.test(sharedTestId)
    ? { capture, peerIp, sharedTestId }
    : refuse('双端测试编号无效')
}

function demandPeer(peerIp: string | undefined, { virtualIp, peers }: OverlayState) {
  const isTeammate = peers.some((peer) => !peer.entry && peer.virtualIp === peerIp)
  if (!peerIp || !virtualIp || peerIp === virtualIp || !isTeammate) refuse('请选择当前房间已连接的对端')
}

/** Examines the connection to the platform and, in a room, to one teammate. */
export function createDeepDiagnosticsRunner(deps: Deps): DeepDiagnosticsRunner {
  const { session, room } = deps
  // The `fetch` of Node.js is used because it ignores proxies, unlike the shell's.
  const steps = stepsToPlatform(deps.origin, (url, init) => fetch(url, init))
  const layers = [
    ['DNS', steps.dns],
    ['直连 TCP', steps.tcp],
    [steps.isSecure ? '直连 TLS / API' : '直连 API', steps.api],
  ] as const
  let current: Run | null = null
  let history: Run[] = []

  const busy = () => current?.report.state === 'running'

  function prune() {
    const since = Date.now() - KEPT_MS
    history = history.filter(({ report }) => Date.parse(report.started_at) > since).slice(-MOST_KEPT)
  }

  function isSignedIn({ login }: Run) {
    const now = session()
    return now?.id === login.id && now.token === login.token
  }

  /** Whether the account has changed since the start of the run, or the room if the run tests a peer in it. */
  function isOutdated(run: Run): boolean {
    if (!isSignedIn(run)) return true
    const { report } = run
    const { roomId, epoch, virtualIp } = room()
    const isSameRoom = roomId === report.room_id && epoch === report.epoch && virtualIp === report.local_ip
    return report.peer_ip !== null && !isSameRoom
  }

  async function askHelper({ login, ending: { signal }, report }: Run): Promise<Fields> {
    try {
      const result = await deps.helper(report.peer_ip ?? '', report.capture_requested, signal)
      const redacted = redactObject(result, [...deps.secrets(), login.token])
      if (isRecord(redacted) && Buffer.byteLength(JSON.stringify(redacted)) <= MOST_HELPER_BYTES)
        return redacted
    } catch {
      // The run goes on. The status below says that the helper has returned nothing.
    }
    return { status: signal.aborted ? 'cancelled' : 'unavailable_or_old_helper' }
  }

  async function check(layer: string, step: (signal: AbortSignal) => Promise<void>, signal: AbortSignal) {
    const startedAt = performance.now()
    let status: DeepDiagnosticsCheck['status'] = 'pass'
    try {
      await step(limitedSignal(signal, STEP_LIMIT_MS))
    } catch {
      status = signal.aborted ? 'cancelled' : 'unavailable'
    }
    return { layer, status, elapsed_ms: performance.now() - startedAt }
  }

  async function examine(run: Run) {
    const { report } = run
    const { signal } = run.ending
    const targets = [report.peer_ip, report.local_ip].filter((ip) => ip !== null)
    report.network_before = await windowsNetworkSnapshot(signal, targets)
    signal.throwIfAborted()
    const helper = askHelper(run)
    for (const [layer, step] of layers)
      if (!signal.aborted) report.checks.push(await check(layer, step, signal))
    report.helper = await helper
    report.network_after = await windowsNetworkSnapshot(signal, targets)
  }

  async function carryOut(run: Run) {
    const { report, ending } = run
    const timers = [
      setTimeout(() => ending.abort(), LIMIT_MS),
      setInterval(() => isOutdated(run) && ending.abort(), WATCH_MS),
    ]
    try {
      await examine(run)
    } catch {
      const status = ending.signal.aborted ? 'cancelled' : 'unavailable'
      report.checks.push({ layer: 'diagnostic', status, elapsed_ms: 0 })
    } finally {
      timers.forEach(clearTimeout)
      report.state = ending.signal.aborted ? 'cancelled' : 'done'
      report.finished_at = new Date().toISOString()
      history.push(run)
      prune()
    }
  }

  return {
    busy,

    start(owner, options) {
      if (busy()) refuse('已有深度诊断正在进行')
      const login = session() ?? refuse('请先登录')
      const { capture, peerIp, sharedTestId = randomUUID() } = readOptions(options)
      const { roomId, epoch, virtualIp } = room()
      if (peerIp || capture) demandPeer(peerIp, room())
      const report: DeepDiagnosticsReport = {
        shared_test_id: sharedTestId,
        local_ip: virtualIp,
        id: randomUUID(),
        started_at: new Date().toISOString(),
        state: 'running',
        room_id: roomId,
        epoch,
        peer_ip: peerIp || null,
        capture_requested: capture,
        checks: [],
      }
      current = { owner, login: { ...login }, ending: new AbortController(), report }
      void carryOut(current)
      return structuredClone(report)
    },

    read(owner, id) {
      const isTheirs = current?.owner === owner && current.report.id === id
      return isTheirs ? structuredClone(current!.report) : refuse('诊断任务不存在')
    },

    cancel(owner, id) {
      if (current?.owner === owner && (id === undefined || id === current.report.id)) current.ending.abort()
    },

    snapshot() {
      prune()
      return structuredClone(history.filter(isSignedIn).map(({ report }) => report))
    },
  }
}
