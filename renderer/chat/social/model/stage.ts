/*
 * Derives from the selection's `current` what the view has to know about the conversation on
 * screen: whether it is watched, whether it can be written in and why not. It also reports the
 * watched conversation to the chat store and shows errors of the room store as a notice with a
 * retry. It doesn't change the selection.
 */
import { computed, onScopeDispose, watch } from 'vue'
import { gameLogo } from '../../../core/catalog'
import { useAccount } from '../../../core/data'
import { cachedRef } from '../../../core/resources'
import { setChatNoticeView } from '../../store'
import { isActiveRoom } from './channels'
import type { Selection } from './selection'

/** Everything that depends on the conversation on screen. */
export function useStage(selection: Selection) {
  const { chat, roomSocial, notice, activeRoom, activeRoomDetail, current, roomSelected } = selection
  const account = useAccount()

  /** The conversation that the user can see now; 0 for none. */
  const watchedId = computed(() =>
    selection.expanded.value && selection.section.value === 'messages' ? (current.value?.id ?? 0) : 0,
  )
  // `sync` reports the change within the assignment that causes it, not at the next flush. The
  // store gets null for no conversation, not 0.
  watch(watchedId, (id) => setChatNoticeView(id || null), { immediate: true, flush: 'sync' })
  onScopeDispose(() => setChatNoticeView(null))

  notice.follow(() => (roomSelected.value ? roomSocial.error : ''), {
    label: '重试',
    run: () => void roomSocial.refresh(),
  })

  // Hides the composer only in club channels: for a temporary id, a missing membership, one
  // without a subscription, or one with `banned_at` set.
  const composerHidden = computed(() => {
    if (current.value?.kind !== 'club') return false
    const { id, club_id: clubId } = current.value
    const membership = account.myClubs.find(({ club_id }) => club_id === clubId)
    return chat.isTemporary(id) || !membership?.subscribed || !!membership.banned_at
  })

  // The room's details are checked, too: the list only learns that a room has closed when it is loaded again.
  const room = cachedRef('room-detail', () => [current.value?.room_id ?? 0])
  // Closed comes before left: if either source says `closed`, the first text is used, even if the
  // user has left as well. An empty string means that there is no reason.
  const readonlyReason = computed(() => {
    if (current.value?.kind !== 'room') return ''
    if ([current.value.room_status, room.value?.status].includes('closed')) return '这间房已经解散了'
    return isActiveRoom(current.value) ? '' : '你已离开这间房'
  })

  return {
    watchedId,
    composerHidden,
    readonlyReason,
    roomGameLogo: computed(() => (activeRoomDetail.value ? gameLogo(activeRoomDetail.value.game) : '')),
    currentDirectPeer: computed(() => (current.value?.kind === 'direct' ? current.value.peer_user_id : 0)),
    currentRoomActive: computed(() => roomSelected.value && current.value?.room_id === activeRoom.value?.id),
  }
}
