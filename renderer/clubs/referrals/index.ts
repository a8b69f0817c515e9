/*
 * Exports the card and the invite dialog directly, but loads the prompt and the nudge only when
 * they are first rendered.
 */
import { defineAsyncComponent } from 'vue'

export { default as ReferralCard } from './ReferralCard.vue'
export { default as ReferralInviteDialog } from './ReferralInviteDialog.vue'

export const ReferralPrompt = defineAsyncComponent(() => import('./ReferralPrompt.vue'))
export const ReferralNudge = defineAsyncComponent(() => import('./ReferralNudge.vue'))
