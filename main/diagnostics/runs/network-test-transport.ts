import { isIPv4 } from 'node:net'
import type { RoomNetLease } from '@vostrala/api/records/net'
import type { OnlineSession } from '../../../bridge'
import { isRecord, isText } from '../../ipc/read'
import { limitedSignal } from '../../system/time-limit'
import type { Fetch } from '../post-report'
import { StageFailure } from './stages'

const ALLOCATE_LIMIT_MS = 45_000
const RELEASE_LIMIT_MS = 10_000
const SHORTEST_LIFE_MS = 15_000

const REFUSALS = new Set([
  'network_test_unconfigured',
  'network_test_no_entry',
  'network_test_runner_unavailable',
  'network_test_client_unsupported',
  'network_test_already_active',
  'network_test_id_reused',
  'network_test_expired_or_stopped',
  'client_offline',
  'too_many_requests',
])

export interface TestNetwork {
  peerIp: string
  lease: RoomNetLease
  /** Milliseconds since 1970. */
  expiresAt: number
}

function refusalCode(status: number, answer: unknown): string {
  const code = isRecord(answer) && isRecord(answer.error) ? answer.error.code : null
  return isText(code) && REFUSALS.has(code) ? code : `http_${status}`
}

function isLease(value: unknown): value is RoomNetLease {
  if (!isRecord(value) || !isRecord(value.config) || !isRecord(value.transport)) return false
  const { ladder } = value.transport
  const { network_secret: secret } = value.config
  const isUsable = value.provider === 'zivevu' && Array.isArray(ladder) && ladder.length > 0
  return isUsable && (secret === undefined || isText(secret))
}

function readNetwork(answer: unknown, id: string): TestNetwork {
  const { peer_ip: peerIp, lease, ...rest } = isRecord(answer) ? answer : {}
  const expiresAt = Date.parse(String(rest.expires_at))
  const isValid = rest.id === id && isText(peerIp) && isIPv4(peerIp) && isLease(lease)
  if (!isValid || !(expiresAt >= Date.now() + SHORTEST_LIFE_MS)) throw new Error('unusable test network')
  return { peerIp, lease, expiresAt }
}

/** Borrows a network for a test from the platform, with a peer in it that answers. */
export function networkTestTransport(origin: string, fetch: Fetch, login: OnlineSession, id: string) {
  const call = (method: string, path: string, signal: AbortSignal, body?: string) =>
    fetch(`${origin}/api/v1/me/network-tests${path}`, {
      method,
      headers: {
        Authorization: `Bearer ${login.token}`,
        'X-Client-Online': login.id,
        'X-Overlay-Backends': 'zivevu',
        'Content-Type': 'application/json',
      },
      body,
      signal,
      redirect: 'error',
    })

  return {
    async allocate(signal: AbortSignal): Promise<TestNetwork> {
      const limited = limitedSignal(signal, ALLOCATE_LIMIT_MS)
      const reply = await call('POST', '', limited, JSON.stringify({ id }))
      const answer: unknown = await reply.json().catch(() => null)
      if (!reply.ok) throw new StageFailure('unavailable', refusalCode(reply.status, answer))
      return readNetwork(answer, id)
    },

    async release() {
      const reply = await call('DELETE', `/${id}`, AbortSignal.timeout(RELEASE_LIMIT_MS))
      // 404 is no failure: the network has expired by itself.
      if (!reply.ok && reply.status !== 404) throw new Error(`HTTP ${reply.status}`)
    },
  }
}
