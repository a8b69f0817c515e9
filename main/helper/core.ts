import { isRecord } from '../ipc/read'
import type { Clock } from '../system/clock'
import { errorCodeOf } from '../system/error-code'
import { normalizeCoreStatus, readPeerRows, type CoreHost, type StopTarget } from './core-status'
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

/** Starts, changes, samples and stops the one net core of this machine. */
export function createCoreControl({ link, ensure, requireConnection, lifecycle, clock }: Deps) {
  const { client } = link
  let jobError = ''
  /** The last start on an old helper, which can't stop one certain core. A stop checks that this core still runs. */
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

  /** Returns the helper's method that stops this core. Null if an old helper might stop a newer core instead. */
  async function stopMethod(target?: StopTarget): Promise<'StopOverlay' | 'StopOverlayForAttempt' | null> {
    if (target && client.offers('StopOverlayForAttempt')) return 'StopOverlayForAttempt'
    const hello = client.info()
    const isSafe = !target || ((await matchesLegacyStopTarget(target, hello)) && client.info() === hello)
    return isSafe ? 'StopOverlay' : null
  }

  const host: CoreHost = {
    available: () => client.connected(),

    helperBuild: () => client.info()?.build ?? '',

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
        // If `StopOverlay` has timed out, the helper is still working on it. Closing would break other calls.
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
      const reply = await client.call('Sample').catch((error: unknown) => {
        // The connection may be broken. It is closed, so that the next sample opens a new one.
        client.close()
        throw error
      })
      const { status, peers } = isRecord(reply) ? reply : ({} as Record<string, unknown>)
      return { status: normalizeCoreStatus(status), peers: readPeerRows(peers) }
    },
  }
  return { ...host, coreJobError: () => jobError }
}
