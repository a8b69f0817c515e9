import type { TransportProto } from '../../bridge'
import { inTime } from '../core/request'
import { cancelledJoinRoomId } from './join-attempt'
import { networkRoomId, restartRenewal } from './lease-renewal'
import { networkCustomArgs, networkLatencyFirst, networkTransportProto } from './network-preferences'
import { effectiveForceRelay, roomNetChoice } from './overlay-target'

/** A choice reaches the running network with a new lease. */
async function applyTo(roomId: number): Promise<void> {
  // The dialog that asked is locked during this wait. The choice is stored, and the renewal goes on without it.
  if (networkRoomId() === roomId) await inTime(restartRenewal(roomId)).catch(() => {})
}

/** For this stay only; the machine's preference stays as it is. */
export async function setRoomForceRelay(roomId: number, forceRelay: boolean): Promise<void> {
  // There is one choice, and it belongs to the room in use, not to another whose page is being looked at.
  const inUse = networkRoomId()
  if (inUse !== null && inUse !== roomId) return
  roomNetChoice.value = { roomId: String(roomId), forceRelay }
  await applyTo(roomId)
}

export function setRoomLatencyFirst(roomId: number, latencyFirst: boolean): Promise<void> {
  networkLatencyFirst.value = latencyFirst
  return applyTo(roomId)
}

export function setRoomTransportProto(roomId: number, proto: TransportProto): Promise<void> {
  networkTransportProto.value = proto
  return applyTo(roomId)
}

export function setRoomCustomArgs(roomId: number, text: string): Promise<void> {
  networkCustomArgs.value = text.trim() ? text : null
  return applyTo(roomId)
}

/** The host has switched the relay for everybody. True when this machine reconnects because of it. */
export function applyHostRelayToggle(roomId: number): boolean {
  if (cancelledJoinRoomId.value === roomId || networkRoomId() !== roomId || effectiveForceRelay(roomId))
    return false
  void restartRenewal(roomId)
  return true
}
