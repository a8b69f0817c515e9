import { watchEffect, type Ref } from 'vue'
import type { GameLaunchState } from '../../../bridge'
import { roomOnboardingContext, watchRoomOnboarding } from '../../teaching'
import type { RoomPage } from './room-page'

interface TourFacts {
  loading: Ref<boolean>
  progressDismissed: Ref<boolean>
  launchable: Ref<GameLaunchState>
}

/** Tells the room tour what it is about, and when it may greet a user who hasn't met it. */
export function offerRoomTour(page: RoomPage, { loading, progressDismissed, launchable }: TourFacts): void {
  watchEffect(() => {
    if (!page.hasSeat.value) return
    roomOnboardingContext.value = {
      roomId: page.roomId.value,
      memberIds: page.roster.value.map(({ user_id }) => user_id),
      canLaunch: launchable.value.state !== 'unsupported',
    }
  })

  watchRoomOnboarding(
    () => page.session.value?.id,
    () =>
      page.hasSeat.value &&
      !page.isClosed.value &&
      !loading.value &&
      !page.busy.value &&
      (page.connected.value || progressDismissed.value),
    () => page.route.fullPath,
  )
}
