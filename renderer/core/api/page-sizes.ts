// Queries and pagers must use the same page sizes.
export const TICKETS_PER_PAGE = 10
export const CAMPAIGNS_PER_PAGE = 10
export const REFERRALS_PER_PAGE = 10
export const RECENT_ROOMS_PER_PAGE = 5
