import { watch, type Ref } from 'vue'
import type { GameLaunchState } from '../../../bridge'
import { roomOnboardingContext, watchRoomOnboarding } from '../../teaching'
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

/** It outlives the page for as long as the user keeps the seat: they may open the tour from anywhere. */
export function publishRoomToTour(page: RoomPage, launchable: Ref<GameLaunchState>): void {
  const { roomId, roster, hasSeat, isClosed } = page
  watch(
    () =>
      hasSeat.value && !isClosed.value
        ? {
            roomId,
            memberIds: roster.value.map(({ user_id }) => user_id),
            canLaunch: launchable.value.state !== 'unsupported',
          }
        : null,
    (context) => {
      // A look at another room leaves the user's own where it is.
      if (context || roomOnboardingContext.value?.roomId === roomId) roomOnboardingContext.value = context
    },
    { immediate: true },
  )
}
