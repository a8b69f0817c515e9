import { lookup } from 'node:dns/promises'
import { once } from 'node:events'
import { connect } from 'node:net'
import { limitedSignal } from '../../system/time-limit'
import { untilAborted } from '../../system/until-aborted'
import type { Fetch } from '../post-report'
import { failureCode } from './stages'

const LAYER_LIMITS_MS = { dns: 5000, tcp: 5000, api: 6000 }

/**
 * Returns the steps of a connection to the platform: the lookup of its name, a plain connection, and an HTTP request.
 * Each step rejects with its error. The first two ignore any proxy, as the net core does.
 */
export function stepsToPlatform(origin: string, fetch: Fetch) {
  const url = new URL('/healthz', origin)
  const isSecure = url.protocol === 'https:'
  return {
    isSecure,

    async dns(signal: AbortSignal) {
      await untilAborted(signal, lookup(url.hostname))
    },

    async tcp(signal: AbortSignal) {
      const socket = connect({ host: url.hostname, port: Number(url.port) || (isSecure ? 443 : 80) })
      // Without a listener, an error after the connection is made would end the client.
      socket.on('error', () => {})
      try {
        // If `once` got the signal, it would report a time-out as an abort.
        await untilAborted(signal, once(socket, 'connect'))
      } finally {
        socket.destroy()
      }
    },

    async api(signal: AbortSignal) {
      // Without `no-store`, an answer from the cache would hide that there is no connection.
      const reply = await fetch(url.href, { signal, redirect: 'error', cache: 'no-store' })
      await reply.body?.cancel()
      if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
    },
  }
}

/** Runs every step, even if one of them fails. Rejects only after an abort. */
export async function platformReachability(origin: string, fetch: Fetch, signal: AbortSignal) {
  const steps = stepsToPlatform(origin, fetch)
  const checks: { layer: string; status: 'pass' | 'unavailable'; code?: string; elapsed_ms: number }[] = []
  for (const layer of ['dns', 'tcp', 'api'] as const) {
    signal.throwIfAborted()
    const startedAt = performance.now()
    const outcome = await steps[layer](limitedSignal(signal, LAYER_LIMITS_MS[layer])).then(
      () => ({ status: 'pass' as const }),
      (error: unknown) => ({ status: 'unavailable' as const, code: failureCode(error) }),
    )
    checks.push({ layer, ...outcome, elapsed_ms: Math.round(performance.now() - startedAt) })
  }
  return checks
}
