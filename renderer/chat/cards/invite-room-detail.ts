import { useQuery } from '@pinia/colada'
import { isId } from '@vostrala/api/id'
import type { RoomSummary } from '@vostrala/api/records/rooms'
import { computed, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { api } from '../../core/api'
import { accountEpoch, accountKey, useAccount } from '../../core/data'
import { watchInviteRoom } from './invite-poller'

/** The live state of a room that somebody was invited to. Only the poller asks for it, and only while enabled. */
export function useInviteRoomDetail(
  roomId: MaybeRefOrGetter<number>,
  enabled: MaybeRefOrGetter<boolean> = true,
) {
  const account = useAccount()
  const query = useQuery<RoomSummary>(() => {
    // Fixed here: other cards share the entry, and may fetch it when this one shows another room.
    const id = toValue(roomId)
    return {
      key: accountKey('invite-room', [id]),
      query: ({ signal }) => api.getRoomInvitePreview(id, signal),
      enabled: false,
      staleTime: 30_000,
      retry: 0,
    }
  })

  watch(
    [() => (account.currentUser && toValue(enabled) ? toValue(roomId) : 0), accountEpoch],
    ([id], _before, onCleanup) => {
      if (!isId(id)) return
      // Reading makes the entry of a new id, without which the poller would pass the room over.
      void query.state.value
      onCleanup(watchInviteRoom(id))
    },
    { immediate: true },
  )

  const data = computed(() => query.data.value ?? null)
  return {
    data,
    loading: computed(() => query.isPending.value || (!data.value && query.isLoading.value)),
    errorText: computed(() => {
      const error: unknown = query.error.value
      if (data.value || !error) return ''
      return (error instanceof Error && error.message) || '加载失败'
    }),
  }
}
