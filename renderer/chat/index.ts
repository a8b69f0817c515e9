import { defineAsyncComponent } from 'vue'

export * from './later'

export const SocialView = defineAsyncComponent(() => import('./SocialView.vue'))
