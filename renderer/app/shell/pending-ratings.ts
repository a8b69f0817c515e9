import type { PendingRating } from '@vostrala/api/records/rooms'
import { computed, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { listPendingRatings } from '../../core/api/ratings'
import { useLatest } from '../../core/data'
import { useSession } from '../../core/session'
import { currentJoinAttempt, exitingRoom, flushNetTrace, useActiveRoom } from '../../seat'
import { loadRatingSkips, mergeRatingSkips, promptableRatings, saveRatingSkips } from './rating-skips'

/** Chooses which stays in rooms the user is asked to rate: after a start the recent ones, later each one as it ends. */
export function usePendingRatings() {
  const route = useRoute()
  const { currentUser } = useSession()
  const { activeRoom } = useActiveRoom()
  const items = shallowRef<PendingRating[]>([])
  const userId = computed(() => currentUser.value?.id)
  const suppressed = computed(
    () =>
      route.name === 'room' ||
      activeRoom.value !== null ||
      currentJoinAttempt.value !== null ||
      exitingRoom.value,
  )
  const latest = useLatest()
  let leftRoom: number | undefined

  watch(
    [userId, suppressed, () => activeRoom.value?.id],
    ([user, hidden, room], [lastUser, wasHidden]) => {
      const run = latest.begin()
      items.value = []
      if (user !== lastUser) leftRoom = undefined
      if (room !== undefined) leftRoom = room
      if (user === undefined || hidden) return
      const only = leftRoom
      leftRoom = undefined
      // The user has only looked at a room's page without entering the room, so there is nothing new to rate.
      const onlyLookedAround = user === lastUser && wasHidden && only === undefined
      if (!onlyLookedAround) load(user, run, only).catch(() => {})
    },
    { immediate: true },
  )

  async function load(user: number, run: AbortSignal, room: number | undefined) {
    const wanted = () => !run.aborted && !suppressed.value
    // The traces of the room's network are sent first, because they help to examine a low rating.
    if (room !== undefined) await flushNetTrace()
    if (!wanted()) return
    const pending = await listPendingRatings()
    if (!wanted()) return
    const now = Date.now()
    const concerned = pending.filter((item) => room === undefined || item.room_id === room)
    items.value = promptableRatings(concerned, loadRatingSkips(user, now), now)
  }

  function done() {
    items.value = items.value.slice(1)
  }

  function skip() {
    const now = Date.now()
    const user = userId.value
    if (user !== undefined)
      saveRatingSkips(user, mergeRatingSkips(loadRatingSkips(user, now), items.value, now))
    items.value = []
  }

  return { asked: computed(() => (suppressed.value ? undefined : items.value[0])), done, skip }
}
