import { watch } from 'vue'
import type { Router } from 'vue-router'
import { useActiveRoom } from '../seat'
import { roomOnboardingContext, roomOnboardingOpen } from '../teaching'

/** Opens the user's own room when the room tour ends, wherever it was started. Returns a function that ends this. */
export function leadTourBack(router: Router): () => void {
  const { activeRoom } = useActiveRoom()
  const stops = [
    watch(activeRoom, (active) => {
      if (active?.id !== roomOnboardingContext.value?.roomId) roomOnboardingContext.value = null
    }),
    watch(roomOnboardingOpen, (open) => {
      // Public pages, such as sign-in, end the tour when they open. The user must stay there.
      if (open || !activeRoom.value || router.currentRoute.value.meta.public) return
      const page = router.resolve({ name: 'room', params: { id: activeRoom.value.id } })
      if (router.currentRoute.value.path !== page.path) void router.push(page)
    }),
  ]
  return () => stops.forEach((stop) => stop())
}
