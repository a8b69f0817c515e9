export const GrowthView = () => import('./growth/GrowthView.vue')
export const LeaderboardView = () => import('./leaderboard/LeaderboardView.vue')
export const ProfileView = () => import('./personal/ProfileView.vue')
