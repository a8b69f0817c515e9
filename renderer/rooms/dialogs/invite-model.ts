import type { RoomDetail } from '@vostrala/api/records/rooms'
import { computed, ref, shallowRef, type Ref } from 'vue'
import { sendInvites } from '../../chat'
import { api } from '../../core/api'
import { useAccount } from '../../core/data'
import { clubEntry, clubName } from '../../core/directories'
import { displayName, friendList, presenceText, refreshFriendsAndRequests } from '../../people'
import { failureText } from '../../ui'
import { useInviteCopier } from './invite-copier'

/** The limit for friends and clubs together in one request. */
export const MAX_TARGETS = 10

interface InviteOutcome {
  sent: number
  failed: { label: string; reason: string }[]
}

export function useInviteModel(props: { room: RoomDetail; password?: string }, onClose: () => void) {
  const search = ref('')
  const pickedUsers = shallowRef(new Set<number>())
  const pickedClubs = shallowRef(new Set<number>())
  const sending = ref(false)
  const error = ref('')
  const outcome = ref<InviteOutcome | null>(null)
  const { copied, copyRoomInvite } = useInviteCopier()

  refreshFriendsAndRequests().catch(() => {})

  const friends = computed(() => {
    const wanted = search.value.trim().toLowerCase()
    return friendList.value.filter(({ user_id }) => displayName(user_id).toLowerCase().includes(wanted))
  })
  const clubs = computed(() =>
    useAccount().myClubs.filter(
      ({ club_id, subscribed, banned_at }) =>
        subscribed && !banned_at && (!props.room.club_id || club_id === props.room.club_id),
    ),
  )
  // Memberships don't contain the names of their clubs. This request adds a missing name to the club directory.
  for (const { club_id } of clubs.value) if (!clubEntry(club_id)) api.getClubDetail(club_id).catch(() => {})

  const total = computed(() => pickedUsers.value.size + pickedClubs.value.size)
  const overflow = computed(() => total.value > MAX_TARGETS)
  const preparing = computed(() => !props.room.host_entered_at)

  function toggle(picked: Ref<Set<number>>, id: number) {
    const next = new Set(picked.value)
    if (!next.delete(id)) next.add(id)
    picked.value = next
    outcome.value = null
  }

  async function send() {
    if (sending.value || total.value === 0 || overflow.value || preparing.value) return
    sending.value = true
    error.value = ''
    outcome.value = null
    try {
      const { sent, failed } = await sendInvites(
        props.room.id,
        [...pickedUsers.value],
        [...pickedClubs.value],
      )
      outcome.value = {
        sent,
        failed: failed.map(({ target, id, reason }) => ({
          label: target === 'club' ? clubName(id) : displayName(id),
          reason: reason || '没发出去',
        })),
      }
      // Only what failed stays picked, so that pressing again invites nobody twice.
      const failedIds = (kind: string) =>
        new Set(failed.filter(({ target }) => target === kind).map(({ id }) => id))
      pickedUsers.value = failedIds('user')
      pickedClubs.value = failedIds('club')
    } catch (failure) {
      error.value = failureText(failure, '邀请没发出去，请重试')
    } finally {
      sending.value = false
    }
  }

  return {
    modal: true,
    search,
    friends,
    clubs,
    pickedUsers,
    pickedClubs,
    total,
    overflow,
    preparing,
    sending,
    error,
    outcome,
    copied,
    clubName,
    presenceText,
    toggleUser: (id: number) => toggle(pickedUsers, id),
    toggleClub: (id: number) => toggle(pickedClubs, id),
    copyInvite: () => copyRoomInvite(props.room, props.password ?? ''),
    send,
    close() {
      if (!sending.value) onClose()
    },
  }
}
