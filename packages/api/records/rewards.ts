export interface ReferralReward {
  kind: 'newcomer' | 'inviter'
  days: number
  /** Absent until the days were granted. */
  grant_id?: number
  blocked_reason: string
  access_until_after?: string
}

export interface ReferralBinding {
  club: { id: number; name: string }
  inviter: { nickname: string }
  rewards: ReferralReward[]
}

export interface ReferralStatus {
  /** Whether the account can still enter a referral code. */
  can_fill: boolean
  expires_at: string | null
  server_now: string
  prompted_at: string | null
  referral: ReferralBinding | null
}

export interface ReferralPreview {
  club: { name: string; avatar_url: string }
  inviter_name: string
  newcomer_days: number
  /** Sent as `policy_version` when the code is bound. */
  version: string | number
}

export interface ReferralCode {
  code: string
  enabled: boolean
  club: { name: string }
  newcomer_days: number
  inviter_days: number
}

export interface ReferralRecord {
  id: number
  new_user: { nickname: string }
  bound_at: string
  rewards: ReferralReward[]
}

export interface MembershipGrant {
  id: number
  /** `passphrase`, or any other value for a reward for signing in. */
  source: string
  title: string
  club_id: number
  days: number
  access_until_after: string
}

export interface TicketGrant {
  kind: string
  claim_day: string
  title: string
  club_id: number | null
  quantity: number
  expires_at: string | null
}

export interface CheckinGrant {
  id: number
  kind: string
  title: string
  club_id: number
  quantity: number
  expires_at: string | null
}

export interface LoginRewards {
  items: MembershipGrant[]
  tickets: TicketGrant[]
  checkins: CheckinGrant[]
}

export type LoginRewardsAck =
  | { ids: number[] }
  | { tickets: Pick<TicketGrant, 'kind' | 'claim_day'>[] }
  | { checkin_ids: number[] }
