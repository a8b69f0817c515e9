import { watch } from 'vue'
import { bridge } from '../core/bridge'
import { sleepUntil, useLatest } from '../core/data'
import { inTime } from '../core/request'
import { isSeatedHere, useActiveRoom } from './active-room'
import { enter } from './enter-network'
import { cancelledJoinRoomId, currentJoinAttempt, exitingRoom } from './join-attempt'
import { endedByRefusal } from './lease-renewal'
import { isRoomConnected, publicOverlayState } from './overlay-state'
import { requestRoomLease } from './overlay-target'

const FIRST_DELAY_MS = 3000
const LONGEST_DELAY_MS = 60_000

/** Returns the user's room if its network is off unintentionally and no entry is about to start it, otherwise null. */
function disconnectedRoomId(): number | null {
  const { activeRoom } = useActiveRoom()
  if (!activeRoom.value || !isSeatedHere.value || publicOverlayState.value.phase !== 'off') return null
  const { id } = activeRoom.value
  const isEntering = currentJoinAttempt.value?.signal.aborted === false
  return isEntering || exitingRoom.value || cancelledJoinRoomId.value === id ? null : id
}

/**
 * Restores the network of the user's room, whatever page is open. This only needs a new lease: the user still has their
 * seat, so the client neither joins again nor asks them anything.
 */
export function startReconnection(): () => void {
  const latest = useLatest()
  let delay = FIRST_DELAY_MS

  async function bringBack(roomId: number, run: AbortSignal) {
    while (!run.aborted) {
      await sleepUntil(Date.now() + delay, run)
      if (run.aborted) return
      delay = Math.min(delay * 2, LONGEST_DELAY_MS)
      try {
        const lease = await requestRoomLease(roomId)
        if (!run.aborted) await inTime(enter(roomId, lease))
      } catch (error) {
        if (!run.aborted) await endedByRefusal(roomId, error)
      }
    }
  }

  function begin(roomId = disconnectedRoomId()) {
    const run = latest.begin()
    if (roomId !== null) void bringBack(roomId, run)
  }
  function beginAnew() {
    delay = FIRST_DELAY_MS
    begin()
  }

  const isConnected = () => {
    const room = useActiveRoom().activeRoom.value
    return room !== null && isRoomConnected(publicOverlayState.value, room.id)
  }
  const stops = [
    // The watcher is synchronous: when the user begins an entry, a lease requested here must be dropped immediately.
    watch(disconnectedRoomId, begin, { immediate: true, flush: 'sync' }),
    watch(isConnected, (connected) => connected && (delay = FIRST_DELAY_MS)),
    // The delay may have grown during an outage that ended while the machine slept, so it is reset.
    bridge().app.onSystemResume(beginAnew),
    latest.end,
  ]
  return () => stops.forEach((stop) => stop())
}
