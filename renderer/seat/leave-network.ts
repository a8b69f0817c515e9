import { computed, ref } from 'vue'
import { bridge } from '../core/bridge'
import { captureException } from '../core/errors'
import { inTime } from '../core/request'
import { nextTarget } from './generations'
import { cancelJoinAttempt } from './join-attempt'
import { mirror } from './overlay-state'
import { roomNetChoice } from './overlay-target'

/** Leaving fails if the network hasn't stopped within this time. The main process may need 90 s: two tries of 45 s. */
const STOP_LIMIT_MS = 120_000

/**
 * stopped: the network is down. nothing-to-stop: the network is another room's, so an exit from this one can go on.
 * superseded: a newer `enter` or `leave`, or another account, has taken over.
 */
type LeaveOutcome = 'stopped' | 'nothing-to-stop' | 'superseded'

/** The room whose network didn't stop when the user left it. The main process keeps trying to stop it. */
const unstopped = ref<number | null>(null)

/** The room that the user has left while this machine is still in its network. */
export const unstoppedRoomId = computed(() =>
  roomNetChoice.value === null && mirror().state.phase !== 'off' ? unstopped.value : null,
)

let leaving: { current: AbortSignal; outcome: Promise<LeaveOutcome> } | null = null

async function stopNetwork(roomId: number | undefined, current: AbortSignal): Promise<LeaveOutcome> {
  const { overlay } = bridge()
  try {
    const state = await inTime(
      roomId === undefined ? overlay.leave() : overlay.leave(String(roomId)),
      STOP_LIMIT_MS,
    )
    if (current.aborted) return 'superseded'
    if (!state) return 'nothing-to-stop'
    mirror().state = state
    return 'stopped'
  } catch (error) {
    if (current.aborted) return 'superseded'
    throw error
  }
}

/** Stops the room's network, or any network if `roomId` is missing. Throws if the network can't be stopped. */
export async function leave(roomId?: number): Promise<LeaveOutcome> {
  // `mirror()` doesn't know a room that was just entered until the main process has answered. `roomNetChoice` does.
  const networkRoom = roomNetChoice.value?.roomId ?? mirror().state.roomId
  if (roomId !== undefined && networkRoom && networkRoom !== String(roomId)) return 'nothing-to-stop'
  if (leaving && !leaving.current.aborted) return leaving.outcome

  const current = nextTarget()
  void cancelJoinAttempt(roomId)
  roomNetChoice.value = null
  unstopped.value = null
  const outcome = stopNetwork(roomId, current)
    .catch((error: unknown) => {
      unstopped.value = Number(networkRoom ?? roomId)
      throw error
    })
    .finally(() => {
      if (leaving?.current === current) leaving = null
    })
  leaving = { current, outcome }
  return outcome
}

export async function leaveInBackground(roomId?: number): Promise<void> {
  try {
    await leave(roomId)
  } catch (error) {
    captureException(error, 'renderer:overlay:leave')
  }
}
