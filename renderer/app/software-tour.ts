import type { Ref } from 'vue'
import { useRoute } from 'vue-router'
import { passwordPrompt, staffConfirmPrompt, useActiveRoom } from '../rooms'
import { watchSoftwareOnboarding } from '../tours'
import { listFeaturedEvents } from './api/events'
import { useResource } from './data'
import { useRoomRealname } from './room-realname'
import { useSession } from './session'
import { sideNavItems } from './shell/side-nav-items'
import { updateDialogOpen } from './updates'

/** Offers the tour through the client to new users, when nothing else wants their attention. */
export function offerSoftwareTour(booted: Readonly<Ref<boolean>>): void {
  const route = useRoute()
  const { currentUser } = useSession()
  const { activeRoom } = useActiveRoom()
  const { roomRealnameOpen } = useRoomRealname()
  const featured = useResource('events', ['featured'], listFeaturedEvents, () => ({
    items: [],
    registered: [],
    mine: [],
  }))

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
