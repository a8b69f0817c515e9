import { lookup } from 'node:dns/promises'
import { once } from 'node:events'
import { connect } from 'node:net'
import { untilAborted } from '../../system/until-aborted'
import type { Fetch } from '../post-report'

/**
 * The way to the platform, each part by itself: its name, a plain connection, and an answer. They reject with what is
 * in the way. Name and connection go past any proxy, as the net core does.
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
      // An error after the connection would otherwise end the client.
      socket.on('error', () => {})
      try {
        await once(socket, 'connect', { signal })
      } finally {
        socket.destroy()
      }
    },

    async api(signal: AbortSignal) {
      const reply = await fetch(url.href, { signal, redirect: 'error' })
      await reply.body?.cancel()
      if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
    },
  }
}
