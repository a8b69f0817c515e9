import type { RoomDetail } from '@vostrala/api/records/rooms'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { useRoute } from 'vue-router'
import { accountEpoch } from '../../core/data'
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

/** What all subjects of the room's page share: which room it shows, and where the user stands with it. */
export function useRoomPage() {
  const route = useRoute()
  const overlay = useOverlay()
  const { currentUser: session } = useSession()
  const { activeRoom } = useActiveRoom()

  const onRoute = computed(() => route.name === 'room')
  // The route moves on before the page is gone, and the page would say meanwhile that there is no such room.
  const roomId = computed<number>((last) => (onRoute.value ? Number(route.params.id) : (last ?? 0)))
  const room = cachedRef('room-detail', () => [roomId.value])
  holdResource('room-detail', () => [roomId.value])

  let gone = false
  onScopeDispose(() => (gone = true))

  /** Called before a wait; what it returns says afterwards whether this room is still shown to the same account. */
  function visit(): () => boolean {
    const [id, epoch] = [roomId.value, accountEpoch.value]
    return () => !gone && onRoute.value && Object.is(id, roomId.value) && epoch === accountEpoch.value
  }

  const patchRoom = (fields: Partial<RoomDetail>) => void patchRoomDetail(roomId.value, fields)

  /** What was being edited or asked about one room must not be sent to the next. */
  const onRoomChange = (reset: () => void) => void watch(roomId, reset, { flush: 'sync' })

  const notice = useTransientNotice()
  const error = ref('')
  // Without a room the failure fills the page instead.
  notice.follow(() => (room.value ? error.value : ''))
  onRoomChange(() => {
    error.value = ''
    notice.dismiss()
  })
  onScopeDispose(notice.dismiss)

  const hasSeat = computed(() => typeof room.value?.notice === 'string')
  // Not a computed: a cancelled attempt is the same object, and nobody would hear of the change.
  const runningAttempt = () => {
    const attempt = currentJoinAttempt.value
    return attempt?.roomId === roomId.value && !attempt.signal.aborted ? attempt : null
  }

  return {
    route,
    overlay,
    state: overlay.state,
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
    isActiveHere: computed(() => activeRoom.value?.id === roomId.value),
    passwordGated: computed(() => Boolean(room.value?.has_password) && !hasSeat.value),
    blockedByActiveRoom: computed(() => !canEnterRoom(roomId.value)),
    connected: computed(() => isRoomConnected(overlay.state.value, roomId.value)),
    connectionStopped: computed(() => cancelledJoinRoomId.value === roomId.value),
    busy: computed(() => runningAttempt() !== null || exitingRoom.value),
    runningAttempt,
    visit,
    patchRoom,
    onRoomChange,
  }
}
