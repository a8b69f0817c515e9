import type { Ref } from 'vue'
import { watchRoomOnboarding } from '../../teaching'
import type { RoomPage } from './room-page'

/** Lets the room tour greet a user who hasn't met it, once they have settled in. */
export function offerRoomTour(
  page: RoomPage,
  { loading, progressDismissed }: { loading: Ref<boolean>; progressDismissed: Ref<boolean> },
): void {
  watchRoomOnboarding(
    () => page.session.value?.id,
    () =>
      page.hasSeat.value &&
      !page.isClosed.value &&
      !loading.value &&
      !page.busy.value &&
      (page.connected.value || progressDismissed.value),
  )
}
