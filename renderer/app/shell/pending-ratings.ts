import type { PendingRating } from '@vostrala/api/records/rooms'
import { computed, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { listPendingRatings } from '../../core/api/ratings'
import { useLatest } from '../../core/data'
import { useSession } from '../../core/session'
import { currentJoinAttempt, exitingRoom, flushNetTrace, useActiveRoom } from '../../seat'
import { loadRatingSkips, mergeRatingSkips, promptableRatings, saveRatingSkips } from './rating-skips'

/** Which stay in a room the user is asked about, if any: all fresh ones after a start, then each as it ends. */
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
      // Back from a room's page without having been in the room: there is nothing new to ask about.
      const onlyLookedAround = user === lastUser && wasHidden && only === undefined
      if (!onlyLookedAround) load(user, run, only).catch(() => {})
    },
    { immediate: true },
  )

  async function load(user: number, run: AbortSignal, room: number | undefined) {
    const wanted = () => !run.aborted && !suppressed.value
    // A low rating is looked into with the help of the room's traces, so they go first.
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
