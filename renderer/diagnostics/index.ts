import { defineAsyncComponent } from 'vue'

export { forwardTicketPush, onTicketPush } from './ticket-pushes'

export const SupportView = () => import('./SupportView.vue')
export const HelperRepairDialog = defineAsyncComponent(() => import('./repair/HelperRepairDialog.vue'))
