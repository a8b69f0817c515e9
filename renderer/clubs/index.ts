/*
 * Gathers what the rest of the renderer uses of clubs. Small helpers and the referral parts are
 * passed straight on, while views and dialogs are loaded on demand.
 */
import { defineAsyncComponent } from 'vue'

export { eventCoverClear } from './events/event-cover'
export { watchMembershipAlarm } from './alarm/membership-alarm'
export { ReferralCard, ReferralNudge, ReferralPrompt } from './referrals'

/**
 * A plain function: calling it starts the import and returns a promise of the module.
 */
export const ClubsView = () => import('./club/ClubsView.vue')
export const EventDetailView = () => import('./event/EventDetailView.vue')
export const EventsView = () => import('./events/EventsView.vue')

export const GatheringInviteDialog = defineAsyncComponent(
  () => import('./gatherings/GatheringInviteDialog.vue'),
)
export const LoginMembershipRewardPrompt = defineAsyncComponent(
  () => import('./rewards/LoginMembershipRewardPrompt.vue'),
)
export const MembershipAlarm = defineAsyncComponent(() => import('./alarm/MembershipAlarm.vue'))
