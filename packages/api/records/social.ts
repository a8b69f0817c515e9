/**
 * Describes how players relate to each other: friends, requests, blocks, and the public card with
 * its ratings. Friends, requests and ratings name the other player only by id, so nickname and
 * picture must come from another source.
 */
export type PresenceState =
  | 'online'
  | 'offline'
  | 'just_now'
  | 'today'
  | 'days_3'
  | 'week'
  | 'month'
  | 'long_ago'
  | 'unknown'

export interface Friend {
  user_id: number
  presence: PresenceState
  /** The user's own name for the friend; empty when none. */
  remark: string
  group_name: string | null
}

export interface FriendRequest {
  id: number
  /** The other player. */
  user_id: number
  message: string
}

export interface FriendRequests {
  /**
   * An entry doesn't say who sent it. Only the list it stands in does, so merging the two lists
   * loses the direction.
   */
  incoming: FriendRequest[]
  outgoing: FriendRequest[]
}

export interface BlockEntry {
  blocked_user_id: number
  reason: string
  nickname?: string
  avatar_url?: string
}

export interface SocialPreferences {
  friend_request_policy: 'anyone' | 'shared' | 'none'
  presence_visible: boolean
  notifications_enabled: boolean
  message_preview: boolean
}

export interface PlayerLookup {
  player: { id: number; passport_id: string }
  is_self: boolean
  is_friend: boolean
}

export interface PlayerMedal {
  medal_id: number
  name: string
  icon_url: string
  rarity: string
  color: string
  description: string
}

export interface PlayerCard {
  player: {
    id: number
    nickname: string
    avatar_url: string
    passport_id?: string
    host_rating: number
    host_rating_count: number
  }
  totals: { exp: number; minutes: number; rooms_played: number }
  /**
   * Unlike MedalDisplay, these entries carry the name and icon themselves, but no slot number.
   */
  medal_displays: PlayerMedal[]
  /** Whether the signed-in user has blocked this player. */
  blocked: boolean
}

export interface PlayerRatings {
  summary: { average: number; total: number }
  items: { score: number; comment: string; rater_user_id: number }[]
}
