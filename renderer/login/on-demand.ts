import { defineAsyncComponent } from 'vue'

// The sign-in form is the first thing that a launch waits for: what it doesn't show at once loads when it is opened.
export const OAuthDialog = defineAsyncComponent(() => import('./oauth/OAuthDialog.vue'))
export const QrLoginPanel = defineAsyncComponent(() => import('./qr/QrLoginPanel.vue'))
export const RecoveryDialog = defineAsyncComponent(() => import('./recovery/RecoveryDialog.vue'))
export const TakeoverDialog = defineAsyncComponent(() => import('./TakeoverDialog.vue'))
export const TermsDialog = defineAsyncComponent(() => import('./terms/TermsDialog.vue'))
