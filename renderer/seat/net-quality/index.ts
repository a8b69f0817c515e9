import type { NetQualityRow, NetQualityRows } from '@vostrala/api/records/net'
import type { Push } from '@vostrala/ws-protocol'
import { shallowRef, watch } from 'vue'
import type { OverlayState } from '../../../bridge'
import { getRoomNetQuality, reportRoomNetQuality } from '../../core/api/room-network'
import { bridge } from '../../core/bridge'
import { useAccount, useLatest } from '../../core/data'
import { isLeavingActiveRoom } from '../join-attempt'
import { qualityReport } from './report'

const UPLOAD_MS = 5000

/** The members' links as the server judged them last, and whose room they are. */
const known = shallowRef<{ roomId: number; rows: NetQualityRow[] } | null>(null)
let anchorIp: string | null = null
/** Begins whenever the room changes; an answer of an earlier one is dropped. */
const stays = useLatest()
let stay = stays.begin()

const activeRoomId = () => useAccount().currentActiveRoom?.id

function reset(): void {
  stay = stays.begin()
  known.value = null
  anchorIp = null
}

function acceptRows(roomId: number, answer: unknown): void {
  const rows = (answer as Partial<NetQualityRows> | null | undefined)?.rows
  if (activeRoomId() === roomId && Array.isArray(rows)) known.value = { roomId, rows }
}

/** The rows after another member's report. */
export function acceptPushedQuality({ room_id: roomId, quality }: Push<'push.room.netq'>): void {
  if (Number.isSafeInteger(roomId)) acceptRows(roomId as number, quality)
}

async function acceptReply(roomId: number, reply: Promise<unknown>): Promise<void> {
  const asked = stay
  // After a failure the next report or push brings newer rows.
  const answer = await reply.catch(() => null)
  if (!asked.aborted) acceptRows(roomId, answer)
}

export const loadRoomNetQuality = (roomId: number): Promise<void> =>
  acceptReply(roomId, getRoomNetQuality(roomId))

async function uploadRoomNetQuality(overlay: OverlayState): Promise<void> {
  const roomId = activeRoomId()
  const report = roomId && qualityReport(overlay, roomId, anchorIp)
  if (report && !isLeavingActiveRoom()) await acceptReply(roomId, reportRoomNetQuality(roomId, report))
}

export const findNetQualityRow = (roomId: number | null, userId: number): NetQualityRow | undefined =>
  known.value?.roomId === roomId ? known.value?.rows.find((row) => row.user_id === userId) : undefined

/** Chooses the member against whom this client's link is measured. */
export function chooseQualityAnchor(roomId: number, ip: string | null): void {
  anchorIp = ip
  bridge()
    .overlay.setQualityAnchor(String(roomId), ip)
    .catch(() => {})
}

/** Reports this client's links while it is in a room's network; returns what stops that. */
export function startNetQualityLoop(overlay: () => OverlayState): () => void {
  reset()
  const stopWatching = watch(activeRoomId, reset, { flush: 'sync' })
  const timer = setInterval(() => void uploadRoomNetQuality(overlay()), UPLOAD_MS)
  return () => {
    clearInterval(timer)
    stopWatching()
    reset()
  }
}
