import { defineAsyncComponent } from 'vue'

export { eventCoverClear } from './event-cover'
export * from './later'

export const ClubsView = () => import('./ClubsView.vue')
export const EventDetailView = () => import('./EventDetailView.vue')
export const EventsView = () => import('./EventsView.vue')

export const GatheringInviteDialog = defineAsyncComponent(() => import('./GatheringInviteDialog.vue'))
export const LoginMembershipRewardPrompt = defineAsyncComponent(
  () => import('./LoginMembershipRewardPrompt.vue'),
)
export const MembershipAlarm = defineAsyncComponent(() => import('./MembershipAlarm.vue'))
export const ReferralPrompt = defineAsyncComponent(() => import('./ReferralPrompt.vue'))
