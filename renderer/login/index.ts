import { defineAsyncComponent } from 'vue'

export { OAuthDialog } from './on-demand'
export { notePhoneLoginTicket } from './qr/phone-scan'
export { default as VerificationDialog } from './step-up/VerificationDialog.vue'

export const LoginView = () => import('./LoginView.vue')
export const RealnameResultView = () => import('./realname/RealnameResultView.vue')

export const PhoneLoginDialog = defineAsyncComponent(() => import('./qr/PhoneLoginDialog.vue'))
export const RealnameDialog = defineAsyncComponent(() => import('./realname/RealnameDialog.vue'))
