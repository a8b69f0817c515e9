import type { RoomNetLease } from '@vostrala/api/records/net'
import { shallowRef } from 'vue'
import type { OverlayTarget } from '../../bridge'
import { getRoomLease } from '../core/api/room-network'
import { onAccountReset } from '../core/data'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import {
  networkCustomArgs,
  networkForceRelay,
  networkLatencyFirst,
  networkTransportProto,
} from './network-preferences'

interface RoomNetChoice {
  roomId: string
  forceRelay: boolean
}

/** This user's relay choice for the current room's network; it lasts until the next leave. */
export const roomNetChoice = shallowRef<RoomNetChoice | null>(null)
const hostedRooms = new Set<number>()

onAccountReset(() => {
  roomNetChoice.value = null
  hostedRooms.clear()
})

export function markOverlayHost(roomId: number, isHost: boolean): void {
  if (isHost) hostedRooms.add(roomId)
  else hostedRooms.delete(roomId)
}

export const effectiveForceRelay = (roomId: number): boolean =>
  roomNetChoice.value?.roomId === String(roomId) ? roomNetChoice.value.forceRelay : networkForceRelay.value

export const requestRoomLease = (roomId: number): Promise<RoomNetLease> =>
  getRoomLease(roomId, { forceRelay: effectiveForceRelay(roomId) })

export function buildOverlayTarget(roomId: number, lease: RoomNetLease): OverlayTarget {
  // Outside the diagnostics mode, these two choices are ignored: the user could neither see nor change them.
  const transportProto = diagnosticsVisible.value ? networkTransportProto.value : 'auto'
  const customArgs = diagnosticsVisible.value ? networkCustomArgs.value?.trim() : ''
  return {
    roomId: String(roomId),
    lease,
    latencyFirst: networkLatencyFirst.value,
    transportProto,
    ...(customArgs ? { customArgs } : {}),
    ...(hostedRooms.has(roomId) ? { isHost: true } : {}),
  }
}
