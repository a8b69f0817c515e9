import { watch } from 'vue'
import type { Router } from 'vue-router'
import { useActiveRoom } from '../seat'
import { roomOnboardingContext, roomOnboardingOpen } from '../teaching'

/** The room tour ends in the user's own room, from wherever they have opened it; returns what ends that. */
export function leadTourBack(router: Router): () => void {
  const { activeRoom } = useActiveRoom()
  const stops = [
    watch(activeRoom, (active) => {
      if (active?.id !== roomOnboardingContext.value?.roomId) roomOnboardingContext.value = null
    }),
    watch(roomOnboardingOpen, (open) => {
      // On a public page the tour has ended because the user was led there.
      if (open || !activeRoom.value || router.currentRoute.value.meta.public) return
      const page = router.resolve({ name: 'room', params: { id: activeRoom.value.id } })
      if (router.currentRoute.value.path !== page.path) void router.push(page)
    }),
  ]
  return () => stops.forEach((stop) => stop())
}
