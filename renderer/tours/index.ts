import { defineAsyncComponent, type AsyncComponentLoader } from 'vue'
import { finishRoomOnboarding, finishSoftwareOnboarding } from '../teaching'
import { loadRoomTourViews } from './room/views'

export { watchSoftwareOnboarding } from './software/watch'

/** Loads a tour's scene on demand. If that fails, the tour ends: an open but invisible tour would block the other. */
const scene = (loader: AsyncComponentLoader, finish: () => void) =>
  defineAsyncComponent({
    loader,
    onError(_error, _retry, fail) {
      finish()
      fail()
    },
  })

export const RoomOnboardingScene = scene(async () => {
  const [{ default: component }] = await Promise.all([
    import('./room/RoomOnboardingScene.vue'),
    loadRoomTourViews(),
  ])
  return component
}, finishRoomOnboarding)
export const SoftwareOnboardingScene = scene(
  () => import('./software/SoftwareOnboardingScene.vue'),
  finishSoftwareOnboarding,
)
