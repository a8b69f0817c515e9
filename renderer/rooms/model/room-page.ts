import type { RoomDetail } from '@vostrala/api/records/rooms'
import { computed, onScopeDispose, ref } from 'vue'
import { useRoute } from 'vue-router'
import { initialOverlayState } from '../../../bridge'
import { refreshRoomDetail, useLatest } from '../../core/data'
import { cachedRef, holdResource } from '../../core/resources'
import { useSession } from '../../core/session'
import {
  canEnterRoom,
  cancelledJoinRoomId,
  currentJoinAttempt,
  exitingRoom,
  isRoomConnected,
  patchRoomDetail,
  useActiveRoom,
  useOverlay,
} from '../../seat'
import { useTransientNotice } from '../../ui'

export type RoomPage = ReturnType<typeof useRoomPage>

/** The state that all parts of a room's page share: the room and the user's place in it. Each room has a new page. */
export function useRoomPage() {
  const route = useRoute()
  const overlay = useOverlay()
  const { currentUser: session } = useSession()
  const { activeRoom } = useActiveRoom()

  const roomId = Number(route.params.id)
  const room = cachedRef('room-detail', [roomId])
  holdResource('room-detail', [roomId])

  const patchRoom = (fields: Partial<RoomDetail>) => void patchRoomDetail(roomId, fields)
  /** Shows the server's answer to a change. Members may have come or gone since, so the room is also loaded again. */
  function showAnswer(detail: RoomDetail) {
    room.value = detail
    void refreshRoomDetail(roomId)
  }

  const notice = useTransientNotice()
  const error = ref('')
  // If there is no room to show, the page shows the error in its place.
  notice.follow(() => (room.value ? error.value : ''))
  onScopeDispose(notice.dismiss)

  /** The network's state. If the network belongs to another room, this is the initial state. */
  const state = computed(() => {
    const { roomId: networkRoom } = overlay.state.value
    return networkRoom === null || networkRoom === String(roomId) ? overlay.state.value : initialOverlayState
  })

  const hasSeat = computed(() => typeof room.value?.notice === 'string')
  // A computed value could be stale while the attempt is being cancelled, because `signal.aborted` isn't reactive.
  const runningAttempt = () => {
    const attempt = currentJoinAttempt.value
    return attempt?.roomId === roomId && !attempt.signal.aborted ? attempt : null
  }

  return {
    route,
    overlay,
    state,
    session,
    activeRoom,
    roomId,
    room,
    notice,
    error,
    hasSeat,
    roster: computed(() => room.value?.members ?? []),
    isHost: computed(() => Boolean(room.value) && room.value?.host_user_id === session.value?.id),
    isClosed: computed(() => room.value?.status === 'closed'),
    isActiveHere: computed(() => activeRoom.value?.id === roomId),
    passwordGated: computed(() => Boolean(room.value?.has_password) && !hasSeat.value),
    blockedByActiveRoom: computed(() => !canEnterRoom(roomId)),
    connected: computed(() => isRoomConnected(state.value, roomId)),
    connectionStopped: computed(() => cancelledJoinRoomId.value === roomId),
    busy: computed(() => runningAttempt() !== null || exitingRoom.value),
    runningAttempt,
    /** Aborted when the page is left or the account changes. */
    shown: useLatest().begin(),
    patchRoom,
    showAnswer,
  }
}
