import {
  networkTestStageKeys,
  type NetworkTestReport,
  type NetworkTestStage,
  type NetworkTestStageKey,
  type OnlineSession,
  type OverlayState,
} from '../../../bridge'
import { isRecord } from '../../ipc/read'
import type { RoomNetwork } from '../../overlay'
import { limitedSignal, withinLimit } from '../../system/time-limit'
import type { DiagnosticContext } from '../context'
import { redactObject } from '../redact'
import type { Fields } from '../shapes'
import { networkTestTransport, type TestNetwork } from './network-test-transport'
import { platformReachability } from './reachability'
import { runStage, StageFailure } from './stages'

const CONNECT_LIMIT_MS = 110_000
/** The client stops waiting this long before the server takes the network back. */
const CONNECT_RESERVE_MS = 10_000
const CONNECT_POLL_MS = 250
const PACKETS_LIMIT_MS = 50_000
const HELPER_LIMIT_MS = 3000
const MOST_BYTES = 262_144
const MOST_PEERS = 8

/** The fields of the helper's snapshot that explain a failed connection, without its long logs. */
const HELPER_FIELDS = [
  'status',
  'reason',
  'error_code',
  'captured_at',
  'host',
  'components',
  'broadcast_relay',
  'warnings',
  'log_files',
]

/** All results of a test. Pages only get the part that `NetworkTestReport` defines. */
interface NetworkTestRecord extends NetworkTestReport {
  purpose: 'isolated_network_synthetic_test'
  system_snapshot?: Fields
  platform?: unknown
  peer_ip?: string
  connection?: unknown
  local_ip?: string
  packets?: unknown
  failure_snapshot?: Fields
  history?: unknown
}

export interface IsolatedTest {
  login: OnlineSession
  /** Ends the test early. The cleanup still runs to its end. */
  signal: AbortSignal
  report: NetworkTestRecord
}

export interface TestSurroundings {
  origin: string
  overlay: RoomNetwork
  environment: (signal: AbortSignal) => Promise<Fields>
  packets: (peerIp: string, signal: AbortSignal) => Promise<unknown>
  diagnostics: () => DiagnosticContext
}

interface Step {
  /** This stage is skipped unless the stage named here has passed. */
  needs?: NetworkTestStageKey
  run: Parameters<typeof runStage>[1]
}

const connectionOf = (state: OverlayState) => ({
  phase: state.phase,
  rung: state.rung,
  rung_name: state.rungName,
  virtual_ip: state.virtualIp,
  peers: state.peers.slice(0, MOST_PEERS),
  findings: state.diagnostics,
  error_class: state.errorClass,
})

function judgeConnection({ rung, diagnostics }: OverlayState) {
  const hasTrouble = diagnostics.some(({ severity }) => severity !== 'info')
  return rung > 0 || hasTrouble ? 'warn' : 'pass'
}

/** Returns the status of the stage, according to the packets that the helper has exchanged with the test's peer. */
function judgePacketStage(result: unknown): NetworkTestStage['status'] {
  const network = isRecord(result) && !result.cancelled && result.layered_network
  if (!isRecord(network) || !Array.isArray(network.results) || network.results.length === 0)
    return 'unavailable'
  const { failed, warnings, passed } = network
  if (typeof failed !== 'number' || typeof warnings !== 'number' || typeof passed !== 'number')
    return 'unavailable'
  if (failed > 0) return 'fail'
  if (warnings > 0) return 'warn'
  return passed > 0 ? 'pass' : 'unavailable'
}

function outcomeOf(stages: NetworkTestStage[]): NetworkTestReport['outcome'] {
  if (stages.some(({ status }) => status === 'fail' || status === 'warn')) return 'issues'
  return stages.every(({ status }) => status === 'pass') ? 'pass' : 'incomplete'
}

/**
 * Sets up a network that is independent of all rooms, exchanges packets with the platform's peer in it, and takes it
 * down again. All failures go into the test's report. Only a bug in this code makes it reject.
 */
export async function runIsolatedTest(
  { login, signal, report }: IsolatedTest,
  surroundings: TestSurroundings,
) {
  const { origin, overlay, diagnostics } = surroundings
  const { fetch } = diagnostics()
  const network = networkTestTransport(origin, fetch, login, report.id)
  const secrets = [login.token]
  let isAllocationTried = false
  let allocation: TestNetwork | undefined

  function safeCopy(value: unknown): unknown {
    const copy = redactObject(value, [...secrets, ...diagnostics().secrets()])
    const isTooLarge = Buffer.byteLength(JSON.stringify(copy) ?? '') > MOST_BYTES
    return isTooLarge ? { status: 'result_limit_exceeded' } : copy
  }

  function historyCopy(): unknown {
    try {
      return safeCopy(overlay.diagnosticHistory())
    } catch {
      return { status: 'unavailable' }
    }
  }

  const stage = (key: NetworkTestStageKey, step: Step['run'], ending: AbortSignal = signal) =>
    runStage(
      report.stages.find((known) => known.key === key)!,
      step,
      ending,
    )

  async function examineMachine() {
    const snapshot = await surroundings.environment(signal)
    report.system_snapshot = safeCopy(snapshot) as Fields
    return snapshot.status === 'missing_components' ? 'fail' : 'pass'
  }

  async function reachPlatform() {
    const checks = await platformReachability(origin, fetch, signal)
    report.platform = safeCopy(checks)
    return checks.every(({ status }) => status === 'pass') ? 'pass' : 'warn'
  }

  async function borrowNetwork() {
    isAllocationTried = true
    allocation = await network.allocate(signal)
    const { network_secret: secret } = allocation.lease.config
    if (typeof secret === 'string') secrets.push(secret)
    report.peer_ip = allocation.peerIp
  }

  /** Waits for the connection. Polls the state, because a listener would hear nothing if the overlay shut down. */
  async function connect({ lease, peerIp, expiresAt }: TestNetwork) {
    const roomId = `network-test:${report.id}`
    const deadline = Math.min(Date.now() + CONNECT_LIMIT_MS, expiresAt - CONNECT_RESERVE_MS)
    overlay.want({ roomId, lease })
    while (!signal.aborted && Date.now() < deadline) {
      const state = overlay.current()
      const { phase, errorClass, virtualIp, peers } = state
      report.connection = safeCopy(connectionOf(state))
      if (state.roomId === roomId && phase === 'failed')
        throw new StageFailure('fail', /^[\w-]{1,64}$/.test(errorClass) ? errorClass : 'connection_failed')
      const isUp = state.roomId === roomId && (phase === 'online' || phase === 'degraded') && virtualIp
      if (isUp && peers.some((peer) => !peer.entry && peer.virtualIp === peerIp)) {
        report.local_ip = virtualIp
        return judgeConnection(state)
      }
      await new Promise((resolve) => setTimeout(resolve, CONNECT_POLL_MS))
    }
    throw new StageFailure('fail', 'peer_route_timeout')
  }

  async function exchangePackets(peerIp: string) {
    const limited = limitedSignal(signal, PACKETS_LIMIT_MS)
    const result = await surroundings.packets(peerIp, limited)
    report.packets = safeCopy(result)
    return judgePacketStage(result)
  }

  async function helperEvidence(): Promise<unknown> {
    if (signal.aborted) return { status: 'cancelled' }
    const ending = new AbortController()
    const asked = diagnostics()
      .helper(AbortSignal.any([signal, ending.signal]))
      .then(
        (snapshot) => {
          if (!isRecord(snapshot)) return { status: 'decode_failed' }
          const known = Object.entries(snapshot).filter(([field]) => HELPER_FIELDS.includes(field))
          return safeCopy(Object.fromEntries(known))
        },
        () => ({ status: signal.aborted ? 'cancelled' : 'unavailable' }),
      )
    const evidence = await withinLimit(HELPER_LIMIT_MS, asked, {
      status: 'unavailable',
      reason: 'snapshot_timeout',
    })
    ending.abort()
    return evidence
  }

  /** The stages before the cleanup, which also runs if they fail. */
  const steps: Record<Exclude<NetworkTestStageKey, 'cleanup'>, Step> = {
    environment: { run: examineMachine },
    platform: { run: reachPlatform },
    allocation: { run: borrowNetwork },
    connection: { needs: 'allocation', run: () => connect(allocation!) },
    packets: { needs: 'connection', run: () => exchangePackets(allocation!.peerIp) },
  }

  async function runStages() {
    const passed = new Set<NetworkTestStageKey>()
    for (const key of networkTestStageKeys) {
      if (key === 'cleanup') continue
      const { needs, run } = steps[key]
      if ((!needs || passed.has(needs)) && (await stage(key, run))) passed.add(key)
    }
    if (!passed.has('allocation') || passed.has('connection')) return
    report.failure_snapshot = {
      captured_at: new Date().toISOString(),
      phase: 'before_cleanup',
      history: historyCopy(),
      helper: await helperEvidence(),
    }
  }

  /** Gives the network back to the platform while the core is still stopping. After a sign-out it would be too late. */
  async function cleanUp() {
    const ends = await Promise.allSettled([overlay.shutdown(), isAllocationTried && network.release()])
    return ends.every(({ status }) => status === 'fulfilled') ? 'pass' : 'warn'
  }

  try {
    await runStages()
  } catch (error) {
    if (!signal.aborted) throw error
  } finally {
    report.state = 'stopping'
    for (const unrun of report.stages)
      if (unrun.status === 'pending' && unrun.key !== 'cleanup')
        unrun.status = signal.aborted ? 'cancelled' : 'skipped'
    await stage('cleanup', cleanUp, new AbortController().signal)
    report.history = historyCopy()
    report.finished_at = new Date().toISOString()
    report.outcome = outcomeOf(report.stages)
  }
}
