import { defineAsyncComponent } from 'vue'

export { forwardTicketPush, onTicketPush } from './tickets/ticket-pushes'

export const SupportView = () => import('./help/SupportView.vue')
export const HelperRepairDialog = defineAsyncComponent(() => import('./repair/HelperRepairDialog.vue'))
export const DiagnosticUploadDialog = defineAsyncComponent(
  () => import('./dialogs/DiagnosticUploadDialog.vue'),
)
export const NetworkTestActions = defineAsyncComponent(() => import('./dialogs/NetworkTestActions.vue'))
export const NetworkTestDialog = defineAsyncComponent(() => import('./dialogs/NetworkTestDialog.vue'))
