import { ApiError } from '@vostrala/api/error'
import type { RoomNetLease } from '@vostrala/api/records/net'
import { bridge } from '../core/bridge'
import { sleepUntil } from '../core/data'
import { inTime } from '../core/request'
import { isRoomGoneError, refreshActiveRoom } from './active-room'
import { renewals } from './generations'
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

/** Returns whether `error` refuses the lease for good. If so, stops the network and asks the server about the seat. */
export async function endedByRefusal(roomId: number, error: unknown): Promise<boolean> {
  if (!isLeaseGoneError(error)) return false
  await leaveInBackground(roomId)
  await refreshActiveRoom(roomId)
  return true
}

/** Renews when two thirds of the lease's time are over. */
export function scheduleLeaseRenewal(roomId: number, lease: RoomNetLease): void {
  const run = renewals.begin()
  const left = Date.parse(lease.expires_at) - Date.now()
  if (!Number.isFinite(left)) return
  const delay = Math.max(SOONEST_MS, Math.floor((left * 2) / 3))
  void renewAfter(Math.min(delay, LATEST_MS), roomId, run)
}

async function renewAfter(delayMs: number, roomId: number, run: AbortSignal): Promise<void> {
  await sleepUntil(Date.now() + delayMs, run)
  if (!run.aborted) await renewRoomLease(roomId, run)
}

/** Gets a new lease for the network. Never throws: it retries until the server refuses the lease for good. */
async function renewRoomLease(roomId: number, run: AbortSignal): Promise<void> {
  if (cancelledJoinRoomId.value === roomId) return
  try {
    const lease = await requestRoomLease(roomId)
    if (run.aborted) return
    const state = await inTime(bridge().overlay.want(buildOverlayTarget(roomId, lease)))
    if (run.aborted) return
    mirror().state = state
    scheduleLeaseRenewal(roomId, lease)
  } catch (error) {
    if (run.aborted || (await endedByRefusal(roomId, error))) return
    void renewAfter(RETRY_MS, roomId, run)
  }
}

/** Returns the room whose network is running or starting. Null if the network is off. */
export function networkRoomId(): number | null {
  const { phase, roomId } = publicOverlayState.value
  return phase !== 'off' && Number(roomId) > 0 ? Number(roomId) : null
}

/** Renews the lease immediately. This replaces a renewal that is scheduled or running. */
export const restartRenewal = (roomId: number): Promise<void> => renewRoomLease(roomId, renewals.begin())

/** Called when the lease may be stale, because the server has changed the network or the machine has slept. */
export function renewRoomLeaseNow(): void {
  const roomId = networkRoomId()
  if (roomId !== null) void restartRenewal(roomId)
}
