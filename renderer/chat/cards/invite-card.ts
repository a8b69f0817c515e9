import type { ChatMessage } from '@vostrala/api/records/chat'
import type { RoomSummary } from '@vostrala/api/records/rooms'
import { computed, shallowRef, watch, type Ref } from 'vue'
import { useRouter, type RouteLocationRaw } from 'vue-router'
import { isClubStaff, useAccount } from '../../core/data'
import { useResource } from '../../core/resources'
import { turnToPage } from '../../navigation'
import { canEnterRoom, currentJoinAttempt, useActiveRoom } from '../../seat'
import { inviteOf, isRetryableError, type BoardingCode } from '../model'
import { TICK_MS, useInviteRoomDetail } from './invite-room-detail'
import { roomRoute, type SwitchRoomTarget } from './switch-room'

export type InviteCardState =
  | 'loading'
  | 'gone'
  | 'preparing'
  | 'club'
  | 'locked'
  | 'full'
  | 'points'
  | 'open'

interface InviteProps {
  message?: ChatMessage
  joinCode?: BoardingCode
}

function stateOf(room: RoomSummary): InviteCardState {
  if (room.status === 'closed') return 'gone'
  if (!room.host_entered_at) return 'preparing'
  const staff = isClubStaff(room.club_id)
  const member = useAccount().myClubs.some((club) => club.club_id === room.club_id && club.subscribed)
  if (room.club_id && !staff && !member) return 'club'
  if (room.locked) return 'locked'
  if (room.player_count >= room.max_players && !staff) return 'full'
  return room.points_join_error ? 'points' : 'open'
}

export function useInviteCard(props: InviteProps, seen: Ref<boolean>) {
  const router = useRouter()
  const { activeRoom } = useActiveRoom()
  const invite = computed(() => (props.message ? inviteOf(props.message) : null))
  const code = computed(() => invite.value?.code ?? props.joinCode?.roomCode ?? '')
  const codeToResolve = computed(() => (invite.value ? '' : code.value))

  const resolved = useResource('invite-room-code', () => [codeToResolve.value], {
    enabled: () => seen.value && codeToResolve.value !== '',
    staleTime: Infinity,
    refetchOnReconnect: false,
  })
  // Repeats a failed look-up of the code. `useInviteRoomDetail` can't do this: it only starts once the room is known.
  watch(
    () => seen.value && !resolved.isRetrying.value && isRetryableError(resolved.error.value),
    (unanswered, _before, onCleanup) => {
      if (!unanswered) return
      const tick = setInterval(() => resolved.refresh(), TICK_MS)
      onCleanup(() => clearInterval(tick))
    },
  )
  const roomId = computed(() => invite.value?.room_id ?? resolved.data.value)
  const { data: room, waiting } = useInviteRoomDetail(roomId, seen)

  const state = computed((): InviteCardState => {
    if (room.value) return stateOf(room.value)
    // Only the server can say that a room has ended. While it can't be reached, the card shows that it is loading.
    const unknown = resolved.loading.value || isRetryableError(resolved.error.value)
    return !seen.value || (roomId.value ? waiting.value : unknown) ? 'loading' : 'gone'
  })
  const disabled = computed(() => state.value !== 'open' && state.value !== 'club')
  const title = computed(() => room.value?.title || `房间 ${code.value}`.trim())
  const subtitle = computed(() => (room.value?.title ? `房间号 ${code.value}` : ''))

  /** The room to enter, while a dialog asks the user about leaving the current room. Otherwise null. */
  const switching = shallowRef<SwitchRoomTarget | null>(null)

  function visit(page: RouteLocationRaw) {
    turnToPage()
    void router.push(page)
  }
  async function follow() {
    if (disabled.value) return
    const target = { id: roomId.value, title: title.value, password: props.joinCode?.password }
    if (state.value === 'club') visit({ path: '/clubs', query: { club: room.value?.club_id } })
    else if (canEnterRoom(target.id)) {
      const isOutside = !activeRoom.value && !currentJoinAttempt.value
      const isOnPage = router.currentRoute.value.path === `/room/${target.id}`
      // After a kick, the room's page may still be open. Going there again would do nothing, so the lobby comes first.
      if (isOutside && isOnPage && (await router.replace('/lobby'))) return
      visit(roomRoute(target))
    } else switching.value = target
  }

  return { code, room, state, disabled, title, subtitle, switching, follow }
}
