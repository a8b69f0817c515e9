import { defineAsyncComponent } from 'vue'

export * from './later'

export const RoomOnboardingScene = defineAsyncComponent(() => import('./RoomOnboardingScene.vue'))
export const SoftwareOnboardingScene = defineAsyncComponent(() => import('./SoftwareOnboardingScene.vue'))
