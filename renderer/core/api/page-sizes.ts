// The queries ask for pages of these sizes, and the pagers count by them.
export const TICKETS_PER_PAGE = 10
export const CAMPAIGNS_PER_PAGE = 10
export const REFERRALS_PER_PAGE = 10
export const RECENT_ROOMS_PER_PAGE = 5
