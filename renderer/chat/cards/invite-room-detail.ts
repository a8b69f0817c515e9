import { isId } from '@vostrala/api/id'
import { computed, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { useAccount } from '../../core/data'
import { cachedRef, useResource } from '../../core/resources'
import { isRetryableError } from '../model'

export const TICK_MS = 5000

/** The live state of a room that somebody was invited to, kept current while enabled. */
export function useInviteRoomDetail(
  roomId: MaybeRefOrGetter<number>,
  enabled: MaybeRefOrGetter<boolean> = true,
) {
  const account = useAccount()
  const room = cachedRef('invite-room', () => [toValue(roomId)])
  /** 0 for none: the card isn't looked at, or the room is closed and will stay so. */
  const watched = computed(() => {
    const id = toValue(roomId)
    const wanted = account.currentUser && toValue(enabled) && room.value?.status !== 'closed'
    return wanted && isId(id) ? id : 0
  })
  const live = useResource('invite-room', () => [watched.value])

  /** No answer yet, but one is still being asked for. A refusal isn't repeated until the card is looked at again. */
  const waiting = computed(() => !room.value && (live.loading.value || isRetryableError(live.error.value)))
  const isDue = () => !live.isRetrying.value && (room.value || waiting.value)
  watch(
    watched,
    (id, _before, onCleanup) => {
      if (!id) return
      const tick = setInterval(() => isDue() && live.refresh(), TICK_MS)
      onCleanup(() => clearInterval(tick))
    },
    { immediate: true },
  )

  return { data: room, waiting, loading: live.loading, errorText: live.errorText }
}
