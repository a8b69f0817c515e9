import type { ChatMessage } from './chat'
import type { PriceOffer } from './commerce'

export interface ClubLink {
  label: string
  url: string
}

export interface Club {
  id: number
  name: string
  description: string
  avatar_url: string
  theme_color: string
  background_url: string
  banner_url: string
  /** Kept up to date by pushes. */
  online_count: number
  tags: string[]
  links: ClubLink[]
  announcement: string
  member_count?: number
}

export interface ClubPricing {
  /** The price of one month. */
  membership: PriceOffer
}

/** A planned play date that members sign up for. */
export interface ClubGathering {
  id: number
  club_id: number
  game: string
  starts_at: string
  playstyle_label: string
  intensity_label: string
  max_players: number
  joined: number
  joined_by_me: boolean
  /** 0 or absent when no host is shown. */
  host_user_id?: number
  host_nickname: string
  host_game_exp: number
  host_medal_name: string
  note: string
}

export interface ClubApplication {
  id: number
  club_name: string
  created_at: string
  status: 'pending' | 'approved' | 'rejected'
  review_note?: string
}

export interface ClubApplicationRequest {
  club_name: string
  contact: string
  reason: string
}

/** `voucher`: day tickets. `content`: a text that the user must confirm. `manual`: a prize from the organiser. */
export type CheckinRewardKind = 'voucher' | 'content' | 'manual'
export type CheckinRewardState = 'pending' | 'issued' | 'fulfilled' | 'expired'

export interface CheckinReward {
  id: number
  kind: CheckinRewardKind
  state: CheckinRewardState
  quantity: number
  reward_name: string
  /** Empty for a monthly milestone. */
  campaign_title: string
  month: string
  milestone_days: number
  blocked_reason: string
}

/** A reward in day tickets, given once in every month with this many check-ins. */
export interface CheckinMilestone {
  days: number
  quantity: number
}

export interface CheckinStatus {
  enabled: boolean
  can_checkin: boolean
  checked_today: boolean
  /** YYYY-MM. */
  month: string
  /** YYYY-MM-DD, in China Standard Time. */
  today: string
  days: string[]
  monthly_count: number
  current_streak: number
  monthly_rewards: CheckinMilestone[]
  pending_voucher_rewards: number
  rewards: CheckinReward[]
  server_time: string
}

export interface CheckinCampaign {
  id: number
  title: string
  description: string
  reward_name: string
  reward_kind: string
  reward_quantity: number
  audience: string
  /** `cumulative` counts days in total, every other mode days in a row. */
  streak_mode: string
  target_days: number
  status: 'published' | 'paused' | 'ended'
  starts_at: string
  enroll_ends_at: string
  ends_at: string
  claim_ends_at: string | null
  /** 0 when unlimited. */
  stock: number
  allocated: number
  validity_days: number | null
}

export interface CampaignProgress {
  current: number
  complete: boolean
  /** True if the user has missed a day and can't complete the campaign any more. */
  failed: boolean
}

export interface CampaignReward {
  id: number
  kind: CheckinRewardKind
  state: CheckinRewardState
  reward_name: string
  blocked_reason: string
  fulfillment_note: string
}

export interface CheckinCampaignEntry {
  campaign: CheckinCampaign
  progress: CampaignProgress
  reward: CampaignReward | null
  participant: boolean
  eligible: boolean
  /** Why the user may not take part. */
  reason: string
}

export interface ContentReward {
  reward_name: string
  state: CheckinRewardState
  content: string
  claim_url: string
  /** The positions of the link in `content`, in UTF-16 units. */
  claim_link_offsets: number[]
  claim_ends_at: string | null
}

export interface ContentRewardClaim {
  reward: ContentReward
  messages: ChatMessage[]
}

/** The payload of a `checkin_result` message. */
export interface CheckinResultPayload {
  /** False if the user had already checked in on this day. */
  recorded: boolean
  day: string
  monthly_count: number
  current_streak: number
  rewards: {
    id: number
    quantity: number
    kind: CheckinRewardKind
    name: string
    state: CheckinRewardState
  }[]
}

/** The payload of a `checkin_reward` message. */
export interface CheckinRewardPayload {
  club_id: number
  reward_id: number
  reward_name: string
  text: string
  /** `issued` if the user has received the reward. With any other value, the user is invited to confirm it. */
  phase: string
}
