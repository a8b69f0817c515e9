import type { TransportProto } from '../../bridge'
import { inTime } from '../core/request'
import { cancelledJoinRoomId } from './join-attempt'
import { networkRoomId, restartRenewal } from './lease-renewal'
import { networkCustomArgs, networkLatencyFirst, networkTransportProto } from './network-preferences'
import { effectiveForceRelay, roomNetChoice } from './overlay-target'

/** Applies a changed choice to the running network, which needs a new lease for it. */
async function applyTo(roomId: number): Promise<void> {
  // The dialog is locked until `inTime` ends. If the time runs out, the renewal continues with the stored choice.
  if (networkRoomId() === roomId) await inTime(restartRenewal(roomId)).catch(() => {})
}

/** Sets the relay choice for this stay in the room. The machine's own preference doesn't change. */
export async function setRoomForceRelay(roomId: number, forceRelay: boolean): Promise<void> {
  // There is only one `roomNetChoice`, for the room in use. The page of another room must not change it.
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

/** Called when the host has switched the relay for everybody. Returns whether this machine reconnects for it. */
export function applyHostRelayToggle(roomId: number): boolean {
  if (cancelledJoinRoomId.value === roomId || networkRoomId() !== roomId || effectiveForceRelay(roomId))
    return false
  void restartRenewal(roomId)
  return true
}
