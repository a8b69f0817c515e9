import type { QualityStats, OverlayQuality, PeerTestReport } from '../../bridge/records/overlay'
import { isRecord, isText } from '../ipc/read'
import type { Clock } from '../system/clock'
import { readFindings } from './findings'
import type { HelperLink } from './link'
import type { OverlayHost } from './overlay-host'

interface Deps {
  link: HelperLink
  requireConnection: () => Promise<void>
  clock: Clock
}

const TEST_LIMIT = 110_000

const readStats = (value: unknown) => (isRecord(value) ? (value as unknown as QualityStats) : null)

function readQuality(reply: unknown): OverlayQuality | null {
  if (!isRecord(reply)) return null
  return {
    anchor: readStats(reply.anchor),
    node: readStats(reply.node),
    listening: reply.listening === true,
    ...(isText(reply.listen_error) && reply.listen_error && { listenError: reply.listen_error }),
    ...(isRecord(reply.probe_context) && { probeContext: reply.probe_context }),
  }
}

/** The calls to the helper that a room's network needs while it is running. */
export function createRoomNetwork({ link, requireConnection, clock }: Deps) {
  const { client } = link

  return {
    async cleanup() {
      try {
        if (client.connected()) await client.call('Cleanup')
      } finally {
        client.close()
      }
    },

    async settleNicMetric() {
      await requireConnection()
      await client.call('SettleNicMetric')
    },

    async enableBroadcast(virtualIp) {
      await requireConnection()
      return readFindings(await client.call('EnableBroadcast', { virtual_ip: virtualIp }))
    },

    async qualityConfigure(params) {
      return client.offers('QualityConfigure')
        ? readQuality(await client.call('QualityConfigure', params))
        : null
    },

    async qualityProbeTcp(nodes) {
      if (nodes.length === 0 || !client.offers('QualityProbeTCP')) return null
      const reply = await client.call('QualityProbeTCP', { nodes })
      return isRecord(reply) ? (reply as { sent: number; loss_pct: number; rtt_ms: number }) : null
    },

    async testPeer(peerIp) {
      await requireConnection()
      if (!client.offers('NettestProbe')) throw new Error('请更新客户端的组网服务后重试')
      const read = (reply: unknown) => (isRecord(reply) ? reply : {})
      let reply = read(await client.call('NettestProbe', { peer_ip: peerIp }))
      const deadline = clock.now() + TEST_LIMIT
      while (reply.running === true) {
        if (clock.now() >= deadline) throw new Error('网络测试超时，请稍后重试')
        await clock.pause(500)
        reply = read(await client.call('NettestResult', { id: reply.id }))
      }
      if (isText(reply.error) && reply.error) throw new Error(reply.error)
      if (!isRecord(reply.report)) throw new Error('网络测试未返回结果')
      return reply.report as unknown as PeerTestReport
    },
  } satisfies Partial<OverlayHost>
}
