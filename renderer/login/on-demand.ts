import { defineAsyncComponent } from 'vue'

// Every start of the client waits for the sign-in form. Parts that it doesn't show at first are therefore loaded later.
export const OAuthDialog = defineAsyncComponent(() => import('./oauth/OAuthDialog.vue'))
export const QrLoginPanel = defineAsyncComponent(() => import('./qr/QrLoginPanel.vue'))
export const RecoveryDialog = defineAsyncComponent(() => import('./recovery/RecoveryDialog.vue'))
export const TakeoverDialog = defineAsyncComponent(() => import('./TakeoverDialog.vue'))
export const TermsDialog = defineAsyncComponent(() => import('./terms/TermsDialog.vue'))
