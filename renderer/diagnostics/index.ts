export { forwardTicketPush, onTicketPush } from './ticket-pushes'

export const SupportView = () => import('./SupportView.vue')
