import { watch, type Ref } from 'vue'
import type { GameLaunchState } from '../../../bridge'
import { roomOnboardingContext, watchRoomOnboarding } from '../../teaching'
import type { RoomPage } from './room-page'

/** Offers the room tour to users who haven't seen it, once they have entered the room. */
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

/** Tells the tour about the room. The tour opens from any page, so it keeps the room while the user has the seat. */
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
      // When the user only looks at another room, the tour keeps the room in which they sit.
      if (context || roomOnboardingContext.value?.roomId === roomId) roomOnboardingContext.value = context
    },
    { immediate: true },
  )
}
