// The routes import this file. `unusedIsLeftOut` in vite.config.ts keeps what they don't use out of the first script.
import { defineAsyncComponent } from 'vue'

export { isMembershipArriving } from './arriving-membership'
export { expectMembershipUntil } from './expected-membership'
export {
  beginGiftCodeRedemption,
  clearPendingGiftCodeRedemption,
  pendingGiftCodeRedemption,
  type GiftCodeRedemptionTarget,
} from './gifts/pending-redemption'
export { useSandlotAccess } from './lobby/sandlot-access'
export { paymentEnded, paymentRunning } from './payment-running'
export { promoRemaining } from './payment/quote'
export { useTicketRedemption, type TicketRedemptionResult } from './tickets/ticket-redemption'
export { default as TicketOffer } from './tickets/TicketOffer.vue'

export const PaymentResultView = () => import('./payment/PaymentResultView.vue')

export const PaidOrderNotice = defineAsyncComponent(() => import('./payment/PaidOrderNotice'))
export const PaymentDialog = defineAsyncComponent(() => import('./payment/PaymentDialog.vue'))
export const SandlotMembershipPanel = defineAsyncComponent(() => import('./lobby/SandlotMembershipPanel.vue'))
export const TicketAccount = defineAsyncComponent(() => import('./tickets/TicketAccount.vue'))
export const TicketRedemptionDialog = defineAsyncComponent(
  () => import('./tickets/TicketRedemptionDialog.vue'),
)
export const MembershipReceiptDialog = defineAsyncComponent(
  () => import('./recharge/MembershipReceiptDialog.vue'),
)
export const MembershipRechargeFlow = defineAsyncComponent(
  () => import('./recharge/MembershipRechargeFlow.vue'),
)
export const GiftCodesDialog = defineAsyncComponent(() => import('./gifts/GiftCodesDialog.vue'))
export const GiftCodeUseDialog = defineAsyncComponent(() => import('./gifts/GiftCodeUseDialog.vue'))
