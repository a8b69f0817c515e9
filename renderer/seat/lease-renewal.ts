import { ApiError } from '@vostrala/api/error'
import type { RoomNetLease } from '@vostrala/api/records/net'
import { bridge } from '../core/bridge'
import { isRoomGoneError, refreshActiveRoom } from './active-room'
import { armRenewalTimer, cancelLeaseRenewal, renewalGeneration } from './generations'
import { cancelledJoinRoomId } from './join-attempt'
import { leaveInBackground } from './leave-network'
import { mirror, publicOverlayState } from './overlay-state'
import { buildOverlayTarget, requestRoomLease } from './overlay-target'

const SOONEST_MS = 30_000
/** A timer with a longer delay overflows and fires at once. */
const LATEST_MS = 2 ** 31 - 1
const RETRY_MS = 5000

const isLeaseGoneError = (error: unknown): boolean =>
  error instanceof ApiError && (isRoomGoneError(error) || error.status === 401 || error.status === 410)

/** Renews when two thirds of the lease's time are over. */
export function scheduleLeaseRenewal(roomId: number, lease: RoomNetLease): void {
  cancelLeaseRenewal()
  const left = Date.parse(lease.expires_at) - Date.now()
  if (!Number.isFinite(left)) return
  const delay = Math.max(SOONEST_MS, Math.floor((left * 2) / 3))
  armRenewalTimer(() => void renewRoomLease(roomId), Math.min(delay, LATEST_MS))
}

/** Takes a new lease and hands it to the network. Never fails: it tries again until the lease is known to be gone. */
async function renewRoomLease(roomId: number): Promise<void> {
  if (cancelledJoinRoomId.value === roomId) return
  const generation = renewalGeneration()
  try {
    const lease = await requestRoomLease(roomId)
    if (generation.aborted) return
    const state = await bridge().overlay.want(buildOverlayTarget(roomId, lease))
    if (generation.aborted) return
    mirror().state = state
    scheduleLeaseRenewal(roomId, lease)
  } catch (error) {
    if (generation.aborted) return
    if (!isLeaseGoneError(error)) return armRenewalTimer(() => void renewRoomLease(roomId), RETRY_MS)
    await leaveInBackground(roomId)
    await refreshActiveRoom(roomId)
  }
}

/** The room whose network runs or is being brought up. */
export function networkRoomId(): number | null {
  const { phase, roomId } = publicOverlayState.value
  return phase !== 'off' && Number(roomId) > 0 ? Number(roomId) : null
}

/** Renews at once, in place of the renewal that waits or runs. */
export function restartRenewal(roomId: number): Promise<void> {
  cancelLeaseRenewal()
  return renewRoomLease(roomId)
}

/** For when the lease may be out of date: the server rotated the network, or the machine slept. */
export function renewRoomLeaseNow(): void {
  const roomId = networkRoomId()
  if (roomId !== null) void restartRenewal(roomId)
}
