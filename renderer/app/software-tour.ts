import type { Ref } from 'vue'
import { useRoute } from 'vue-router'
import { useResource } from '../core/resources'
import { useSession } from '../core/session'
import { updateDialogOpen } from '../core/updates'
import { sideNavItems } from '../navigation'
import { passwordPrompt, staffConfirmPrompt, useRoomRealname } from '../rooms'
import { useActiveRoom } from '../seat'
import { watchSoftwareOnboarding } from '../tours'

/** Offers the tour through the client to new users, when nothing else wants their attention. */
export function offerSoftwareTour(booted: Readonly<Ref<boolean>>): void {
  const route = useRoute()
  const { currentUser } = useSession()
  const { activeRoom } = useActiveRoom()
  const { roomRealnameOpen } = useRoomRealname()
  const featured = useResource('events/featured', [], { quiet: true })

  const isAsked = () =>
    Boolean(passwordPrompt.value || staffConfirmPrompt.value) ||
    roomRealnameOpen.value ||
    updateDialogOpen.value

  watchSoftwareOnboarding(
    () => currentUser.value?.id,
    () =>
      booted.value &&
      sideNavItems.some(({ to }) => to === route.path) &&
      !activeRoom.value &&
      !featured.loading.value &&
      !isAsked(),
    () => featured.status.value !== 'success' || featured.data.value.items.length > 0,
  )
}
