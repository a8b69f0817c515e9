export const PaymentResultView = () => import('./PaymentResultView.vue')
