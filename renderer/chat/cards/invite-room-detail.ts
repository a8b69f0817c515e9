import { isId } from '@vostrala/api/id'
import { computed, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { useAccount } from '../../core/data'
import { cachedRef, useResource } from '../../core/resources'
import { isRetryableError } from '../model'

export const TICK_MS = 5000

/** Returns the current state of the room that an invite leads to. It is only updated while `enabled`. */
export function useInviteRoomDetail(
  roomId: MaybeRefOrGetter<number>,
  enabled: MaybeRefOrGetter<boolean> = true,
) {
  const account = useAccount()
  const room = cachedRef('invite-room', () => [toValue(roomId)])
  /** The id of the room to keep up to date. 0 while the card is out of view, and once the room has closed. */
  const watched = computed(() => {
    const id = toValue(roomId)
    const wanted = account.currentUser && toValue(enabled) && room.value?.status !== 'closed'
    return wanted && isId(id) ? id : 0
  })
  const live = useResource('invite-room', () => [watched.value])

  /** Whether an answer is still to come. False after a refusal: the next request waits until the card is seen again. */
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
