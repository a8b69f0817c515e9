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

/** The server's last ratings of the members' links, and the room to which they belong. */
const known = shallowRef<{ roomId: number; rows: NetQualityRow[] } | null>(null)
let anchorIp: string | null = null
/** A new run begins when the active room changes. Answers that belong to an earlier run are dropped. */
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

/** Called when a push brings new rows after another member's report. */
export function acceptPushedQuality({ room_id: roomId, quality }: Push<'push.room.netq'>): void {
  if (Number.isSafeInteger(roomId)) acceptRows(roomId as number, quality)
}

async function acceptReply(roomId: number, reply: Promise<unknown>): Promise<void> {
  const asked = stay
  // A failure is ignored, because the next report or push brings newer rows.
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

/** Chooses the member to whom this client's link is measured, by virtual address. Null: no member. */
export function chooseQualityAnchor(roomId: number, ip: string | null): void {
  anchorIp = ip
  bridge()
    .overlay.setQualityAnchor(String(roomId), ip)
    .catch(() => {})
}

/** Reports the quality of this client's links while it is in a room's network. Returns a function that stops this. */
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
