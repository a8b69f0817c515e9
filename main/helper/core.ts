import { errorCodeOf } from '../diagnostics/error-code'
import { isRecord, isText } from '../ipc/read'
import type { Clock } from './clock'
import type { CoreHost, CorePeerRow, CoreStatus, StopTarget } from './core-status'
import type { HelperLifecycle } from './lifecycle'
import type { HelperLink } from './link'
import type { HelperHello } from './protocol'

interface Deps {
  link: HelperLink
  ensure: (activate: boolean, budget?: number) => Promise<boolean>
  requireConnection: () => Promise<void>
  lifecycle: HelperLifecycle
  clock: Clock
}

const STOP_TIMEOUT = 45_000
const STOP_WINDOW = 4000

const text = (value: unknown) => (isText(value) ? value : undefined)
const integer = (value: unknown) => (Number.isSafeInteger(value) ? (value as number) : 0)
const texts = (value: unknown) => (Array.isArray(value) ? value.filter(isText) : [])

/** An exit that belongs to an earlier start says nothing about this one. */
function normalizeCoreStatus(status: unknown): CoreStatus {
  // Taken for a core that doesn't run, this would cost a room that works.
  if (!isRecord(status)) throw new Error('组网核心的状态无法读取')
  const { exit } = status
  return {
    broadcastRelay: status.broadcast_relay,
    running: status.running === true,
    pid: integer(status.pid),
    tail: texts(status.tail),
    rpcPort: integer(status.rpc_port),
    jobError: text(status.job_error) ?? '',
    argv: texts(status.argv),
    attemptId: text(status.attempt_id),
    instanceId: text(status.instance_id),
    ...(isRecord(exit) &&
      text(exit.attempt_id) === text(status.attempt_id) && {
        exit: {
          attemptId: text(exit.attempt_id),
          pid: integer(exit.pid),
          reason: text(exit.reason) ?? '',
          exitCode: Number.isSafeInteger(exit.exit_code) ? (exit.exit_code as number) : null,
          requested: exit.requested === true,
          at: text(exit.at) ?? '',
        },
      }),
  }
}

const PEER_FIELDS = [
  'id',
  'ipv4',
  'hostname',
  'lat_ms',
  'loss_rate',
  'cost',
  'nat_type',
  'rx_bytes',
  'tx_bytes',
] as const

/** The core prints the table either plainly or inside one result; null when it is neither. */
function readPeerRows(reply: unknown): CorePeerRow[] | null {
  const table: unknown = Array.isArray(reply) && isRecord(reply[0]) ? (reply[0].result ?? reply) : reply
  if (!Array.isArray(table) || !table.every(isRecord)) return null
  return table.map(
    (row) =>
      Object.fromEntries(
        PEER_FIELDS.map((field) => [field, String(row[field] ?? '')]),
      ) as unknown as CorePeerRow,
  )
}

/** Starts, changes, samples and stops the one net core of this machine. */
export function createCoreControl({ link, ensure, requireConnection, lifecycle, clock }: Deps) {
  const { client } = link
  let jobError = ''
  /** A start by a helper that can't stop a single attempt: the connection it was made on, and the attempt. */
  let legacyStart: { hello: HelperHello | null; attemptId: string } | null = null

  async function connectForStop(): Promise<boolean> {
    const deadline = clock.now() + STOP_WINDOW
    do {
      if (await ensure(false, Math.min(3000, Math.max(deadline - clock.now(), 1)))) return true
      await clock.pause(Math.min(250, Math.max(deadline - clock.now(), 0)))
    } while (clock.now() < deadline)
    return false
  }

  async function matchesLegacyStopTarget(target: StopTarget, hello: HelperHello | null): Promise<boolean> {
    if (!legacyStart || legacyStart.hello !== hello || legacyStart.attemptId !== target.attemptId)
      return false
    const status = normalizeCoreStatus(await client.call('Status'))
    return status.attemptId === target.attemptId && (status.pid || status.exit?.pid) === target.pid
  }

  /** A helper that only knows the plain stop may by now run another core than the one meant. */
  async function stopMethod(target?: StopTarget): Promise<'StopOverlay' | 'StopOverlayForAttempt' | null> {
    if (target && client.offers('StopOverlayForAttempt')) return 'StopOverlayForAttempt'
    const hello = client.info()
    const isSafe = !target || ((await matchesLegacyStopTarget(target, hello)) && client.info() === hello)
    return isSafe ? 'StopOverlay' : null
  }

  const host: CoreHost = {
    available: () => client.connected(),

    helperBuild: () => client.info()?.build || null,

    async startCore(provider, config, rung, randomizePort, latencyFirst, extraArgs = []) {
      await requireConnection()
      const hello = client.info()
      legacyStart = null
      const params = {
        provider,
        config,
        rung,
        randomize_port: randomizePort,
        latency_first: latencyFirst,
        custom_args: extraArgs,
      }
      const status = normalizeCoreStatus(await client.call('StartOverlay', params))
      if (status.attemptId && !hello?.methods.includes('StopOverlayForAttempt'))
        legacyStart = { hello, attemptId: status.attemptId }
      jobError = status.jobError
      return status
    },

    async stopCore(target) {
      const startedAt = performance.now()
      const record = (result: string, error?: unknown) =>
        lifecycle.recordHelperLifecycle('core_stop', startedAt, result, error)
      if (!(await (target ? connectForStop() : ensure(false)))) {
        record('helper_unavailable')
        throw new Error('无法连接组网服务，未能确认组网核心已停止')
      }
      let method: Awaited<ReturnType<typeof stopMethod>> = null
      try {
        method = await stopMethod(target)
        if (!method) {
          record('scope_unavailable')
          throw new Error('本机组网尚未停止，请重试退出')
        }
        const scope = target && {
          attempt_id: target.attemptId,
          pid: target.pid,
          instance_id: target.instanceId,
        }
        await client.call(method, method === 'StopOverlay' ? undefined : scope, STOP_TIMEOUT)
        record('confirmed')
      } catch (error) {
        const isTimeout = errorCodeOf(error) === 'ETIMEDOUT'
        record(isTimeout ? 'timed_out' : 'failed', error)
        // A plain stop that is merely slow goes on in the helper; its connection still serves everyone else.
        if (!isTimeout || method !== 'StopOverlay') client.close()
        throw error
      }
    },

    async updateConnectors(add, remove) {
      if (!(await ensure(false)) || !client.offers('UpdateConnectors')) return null
      const status = normalizeCoreStatus(await client.call('UpdateConnectors', { add, remove }))
      jobError = status.jobError
      return status
    },

    async sampleCore() {
      if (!(await ensure(false))) return null
      let reply: unknown
      try {
        reply = await client.call('Sample')
      } catch (error) {
        client.close()
        throw error
      }
      const status = normalizeCoreStatus(isRecord(reply) ? reply.status : null)
      const peers = readPeerRows(isRecord(reply) ? reply.peers : null)
      if (!peers && status.running) throw new Error('组网核心的成员列表无法读取')
      return { status, peers: peers ?? [] }
    },
  }
  return { ...host, coreJobError: () => jobError }
}
