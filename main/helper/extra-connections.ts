import { isRecord, isText } from '../ipc/read'
import type { Clock } from '../system/clock'
import { HelperClient } from './client'
import type { HelperLink } from './link'
import type { HelperHello, HelperPurpose } from './protocol'

interface Deps {
  link: HelperLink
  platform: NodeJS.Platform
  clock: Clock
}

type DeepDiagnosticsMode = 'passive_game_only' | 'room_peer_when_ports_unknown'

const MAX_DOCUMENT = 4 * 1024 * 1024
const MAX_CHUNK = 16_384
const BUSY_RETRIES = 3

const portLimit = ({ game_udp_port_limit: limit }: HelperHello) =>
  Number.isSafeInteger(limit) && limit! > 0 ? Math.min(limit!, 1024) : 16

function readChunk(reply: Record<string, unknown>, offset: number): Buffer {
  const { size } = reply
  if (!Number.isSafeInteger(size) || Number(size) < 0 || Number(size) > MAX_DOCUMENT)
    throw new Error('helper 诊断信息过大')
  const chunk = Buffer.from(isText(reply.data) ? reply.data : '', 'base64')
  const end = offset + chunk.length
  if (chunk.length > MAX_CHUNK || end > Number(size) || (chunk.length === 0 && end < Number(size)))
    throw new Error('helper 诊断分块无效')
  return chunk
}

/** Diagnostics use their own connections to the helper, so that they never delay the room's network. */
export function createExtraConnections({ link, platform, clock }: Deps) {
  /** Runs `work` on a new connection. When the signal aborts, `call` rejects at once with the signal's reason. */
  async function withConnection<T>(
    purpose: HelperPurpose,
    signal: AbortSignal | null,
    work: (hello: HelperHello, call: HelperClient['call']) => Promise<T>,
  ): Promise<T> {
    signal?.throwIfAborted()
    const client = new HelperClient()
    signal?.addEventListener('abort', client.close)
    try {
      const hello = await client.open(link.address, { purpose })
      return await work(hello, async (...request) => {
        signal?.throwIfAborted()
        const reply = await client.call(...request)
        signal?.throwIfAborted()
        return reply
      })
    } catch (error) {
      signal?.throwIfAborted()
      throw error
    } finally {
      signal?.removeEventListener('abort', client.close)
      client.close()
    }
  }

  return {
    deepDiagnostics(
      peerIp: string,
      capture: boolean,
      signal: AbortSignal,
      ports?: number[],
      mode?: DeepDiagnosticsMode,
    ): Promise<unknown> {
      return withConnection('diagnostics', signal, async (hello, call) => {
        if (!hello.methods.includes('DeepBegin')) throw new Error('helper 尚不支持深度诊断')
        const isPassive = mode === 'passive_game_only'
        if (isPassive && hello.game_discovery_passive_only !== true)
          return { game_discovery: { status: 'unsupported_or_old_helper' } }
        const limit = portLimit(hello)
        const selected = ports?.slice(0, limit)
        const fallsBack =
          mode === 'room_peer_when_ports_unknown' && hello.game_discovery_room_peer_fallback === true
        await call('DeepBegin', {
          peer_ip: peerIp,
          capture,
          ...(selected && { observe_game_discovery: true, game_udp_ports: selected }),
          ...(isPassive && { game_discovery_passive_only: true }),
          ...(fallsBack && { game_discovery_room_peer_fallback: true }),
        })
        let reply = await call('DeepRead')
        while (isRecord(reply) && reply.running === true) {
          await clock.pause(500, signal)
          reply = await call('DeepRead')
        }
        const result = isRecord(reply) ? reply.result : undefined
        if (!ports || !selected || !isRecord(result)) return result
        const selection = {
          requested_port_count: ports.length,
          selected_port_count: selected.length,
          port_limit: limit,
          truncated: selected.length < ports.length,
        }
        return { ...result, game_discovery_selection: selection }
      })
    },

    diagnosticSnapshot(signal: AbortSignal): Promise<unknown> {
      return withConnection('diagnostics', signal, async (hello, call) => {
        if (!hello.methods.includes('DiagnosticBegin')) throw new Error('helper 版本尚不支持日志导出')
        for (let attempt = 1; ; attempt++) {
          try {
            await call('DiagnosticBegin')
            break
          } catch (error) {
            if (attempt > BUSY_RETRIES || !(error as Error).message.includes('诊断采集忙')) throw error
            await clock.pause(500 * attempt, signal)
          }
        }
        const chunks: Buffer[] = []
        for (let offset = 0; ;) {
          const reply = await call('DiagnosticRead', { offset })
          if (!isRecord(reply) || reply.ready !== true) {
            await clock.pause(100, signal)
            continue
          }
          const chunk = readChunk(reply, offset)
          chunks.push(chunk)
          offset += chunk.length
          if (offset === reply.size) return JSON.parse(Buffer.concat(chunks).toString('utf8')) as unknown
        }
      })
    },

    async gameCrash(method: 'GameCrashWatch' | 'GameCrashCollect', params: object): Promise<unknown> {
      if (platform !== 'win32' || !link.client.connected())
        return { status: 'unavailable', reason: 'helper_not_connected_or_unsupported' }
      return withConnection('game_evidence', null, async (hello, call) =>
        hello.methods.includes(method)
          ? call(method, params)
          : { status: 'unsupported', reason: 'helper_method_unavailable' },
      )
    },
  }
}
