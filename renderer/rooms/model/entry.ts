import type { RoomDetail } from '@vostrala/api/records/rooms'
import { isAbort } from '@vostrala/obs'
import { computed, ref, watch } from 'vue'
import { api, isClubStaffConfirmationRequired } from '../../core/api'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { useLatest } from '../../core/data'
import {
  beginJoinAttempt,
  canEnterRoom,
  exitingRoom,
  isRoomGoneError,
  joinCancelled,
  noteSeatHere,
  refreshActiveRoom,
  requestRoomLease,
  setActiveRoom,
  type JoinAttempt,
} from '../../seat'
import { failureText } from '../../ui'
import {
  membershipGateFromError,
  openMembershipPrompt,
  openPasswordPrompt,
  openStaffConfirmPrompt,
} from '../gate'
import { otherSeatsReturned, storeRoomDetail } from '../gate/join'
import type { RoomPage } from './room-page'

/** Opens the gate's question about a refused join, if it has one. Resolves with the joined room, or null. */
function askAbout(room: RoomDetail, refusal: unknown): Promise<RoomDetail | null> | undefined {
  if (isClubStaffConfirmationRequired(refusal)) return openStaffConfirmPrompt(room, failureText(refusal, ''))
  const gate = membershipGateFromError(room, refusal)
  return gate ? openMembershipPrompt(room, gate, { needsPassword: room.has_password }) : undefined
}

/** Joins a room. If the answer gets lost, `/me` may still tell of the seat later: the room's network then comes up here. */
async function joinNoted(id: number): Promise<RoomDetail | null> {
  try {
    return await api.joinRoom(id)
  } catch (error) {
    if (isOutcomeUnknown(error) && canEnterRoom(id)) noteSeatHere(id)
    throw error
  }
}

/** Brings the user into the room and its network. */
export function useRoomEntry(page: RoomPage) {
  const { roomId, room, error, state, activeRoom, connected } = page
  const blockingEntry = ref(page.runningAttempt() !== null)
  const progressDismissed = ref(false)
  const progressStage = computed(
    () => page.runningAttempt()?.stage.value ?? (state.value.phase === 'preparing' ? 1 : 2),
  )
  const entries = useLatest()

  async function takeSeatAndNetwork(attempt: JoinAttempt, seatedIn: RoomDetail | null) {
    const id = attempt.roomId
    if (!seatedIn) await otherSeatsReturned(id)
    attempt.check()
    const detail = seatedIn ?? (await attempt.join(joinNoted(id)))
    attempt.check()
    if (!detail) throw new Error('房间信息不可用')
    storeRoomDetail(detail)
    setActiveRoom(detail)

    attempt.stage.value = 1
    const lease = await requestRoomLease(id)
    attempt.check()
    if (activeRoom.value?.id !== id) throw joinCancelled()

    attempt.stage.value = 2
    await page.overlay.enterReady(id, lease, attempt.signal)
  }

  async function connect(): Promise<void> {
    if (exitingRoom.value || (!page.hasSeat.value && room.value?.points_join_error)) return
    const run = entries.begin()

    if (page.blockedByActiveRoom.value) {
      error.value = `你仍在「${activeRoom.value?.title || '当前房间'}」，请先返回并退出`
      return
    }
    if (room.value && page.passwordGated.value) {
      const joined = await openPasswordPrompt(room.value)
      if (!joined || run.aborted) return
      storeRoomDetail(joined)
    }

    if (state.value.roomId !== String(roomId)) blockingEntry.value = true
    progressDismissed.value = false
    error.value = ''
    const known = room.value
    const seated = page.hasSeat.value && page.isActiveHere.value
    try {
      await beginJoinAttempt(roomId, (attempt) => takeSeatAndNetwork(attempt, seated ? known : null))
    } catch (failure) {
      if (page.shown.aborted || page.connectionStopped.value || isAbort(failure)) return
      const question = known && !seated ? askAbout(known, failure) : undefined
      if (question) {
        blockingEntry.value = false
        const joined = await question
        if (!joined || run.aborted || page.connectionStopped.value) return
        storeRoomDetail(joined)
        return await connect()
      }
      error.value = failureText(failure, '进入房间失败')
      if (isRoomGoneError(failure)) void refreshActiveRoom(roomId)
    } finally {
      if (!run.aborted) blockingEntry.value = false
    }
  }

  watch(connected, (up) => {
    if (!up) return
    progressDismissed.value = false
    error.value = ''
  })
  // If an earlier page started the attempt, `connect` isn't running in this page. This watcher then hides the progress.
  watch(
    () => page.runningAttempt() !== null,
    (running) => {
      if (!running) blockingEntry.value = false
    },
  )

  return { connect, blockingEntry, progressDismissed, progressStage }
}
