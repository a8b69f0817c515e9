export const GrowthView = () => import('./GrowthView.vue')
export const LeaderboardView = () => import('./LeaderboardView.vue')
export const ProfileView = () => import('./personal/ProfileView.vue')
