import type { Page } from './page'
import type { HonorMedal } from './people'

export interface StreamLink {
  id: number
  title: string
  url: string
}

/** An event match, offered to a room or bound to one. */
export interface RoomMatch {
  id: number
  status: 'pending' | 'live' | 'finished'
  /** Whether the user's team plays in this match. */
  mine: boolean
  bound_room_id: number | null
  stage_name: string
  /** Empty until the team is known, like `away_name`. */
  home_name: string
  away_name: string
  home_score: number | null
  away_score: number | null
  next_match_id: number | null
}

export interface RoomMember {
  user_id: number
  nickname: string
  role: 'host' | 'player'
  /** Whether the host has muted this member. */
  voice_muted: boolean
  game_exp: number
  virtual_ip?: string
  ip_location: string
  ip_isp: string
  medal_name?: string
  medal_icon_url?: string
  medal_color?: string
  medal_rarity?: string
  honor_medals: Required<HonorMedal>[]
}

export interface DepartedMember {
  user_id: number
  nickname: string
  kicked: boolean
  joined_at: string
  left_at: string
}

/** The points that a player needs to join, both limits included. Null means no limit. */
export interface PointsRange {
  min_points: number | null
  max_points: number | null
}

/** The fields of a room that lists and the room screen both show. */
interface RoomFacts extends PointsRange {
  id: number
  code: string
  title: string
  game: string
  /** Null for a room of the open lobby. */
  club_id: number | null
  club_name: string
  event_id: number | null
  event_title: string
  host_user_id: number
  host_nickname: string
  created_at: string
  /** Absent until the host has entered: the room is still being prepared. */
  host_entered_at?: string
  /** `closed` once the room has ended. */
  status: string
  max_players: number
  player_count: number
  locked: boolean
  has_password: boolean
  tags: string[]
  /** Why the user's points don't fit; empty when they do. */
  points_join_error: string
  stream_url: string
}

export interface RoomSummary extends RoomFacts {
  host_medal_name: string
  host_game_exp: number
  total_exp: number
}

export interface RoomCloudHostRef {
  id: number
  /** `creating`, `ready`, `failed` or another state. */
  status: string
  game_title: string
  game_icon_url: string
  game_port?: number
  lan_ip?: string
  owner_user_id: number
}

export interface RoomDetail extends RoomFacts {
  club_invite_template: string
  current_match: RoomMatch | null
  closed_reason: string
  /** Only sent to users who hold a seat in the room. */
  notice?: string
  /** `p2p`: the room uses the players' own network. `cloud`: it uses a rented host. */
  mode: 'p2p' | 'cloud'
  voice_mute_all: boolean
  voice_allow_unmute: boolean
  force_relay: boolean
  stream_links: StreamLink[]
  cloud_host: RoomCloudHostRef | null
  members: RoomMember[]
}

export type RoomListPage = Page<RoomSummary>
export type RecentRoomsPage = Page<RecentRoom>

export interface RecentRoom {
  id: number
  code: string
  title: string
  game: string
  status: string
  closed_at?: string
  closed_reason: string
  joined_at: string
  /** Absent while the user is still inside. */
  left_at?: string
  kicked_at?: string
  rejoin_banned: boolean
  player_count: number
  max_players: number
  locked: boolean
  host_user_id: number
  host_nickname: string
  club_id: number | null
  club_name: string
}

export interface RoomStats {
  total_players: number
  total_rooms: number
  games: Record<string, { players: number }>
}

export interface RoomGame {
  code: string
  name: string
  logo_url: string
}

export interface GameTag {
  id: number
  tag: string
}

/** A room that quick match offers. */
export interface QuickMatchRoom extends RoomSummary {
  room_avg_exp: number
}

/** An event in which rooms may be opened without a membership. */
export interface ClubRoomEvent {
  id: number
  title: string
  game: string
}

export interface RoomCreateRequest {
  title: string
  game: string
  club_id: number | null
  event_id: number | null
  /** Only allowed together with `event_id`. */
  match_id: number | null
  max_players: number
  min_points?: number
  max_points?: number
  password?: string
  club_staff_confirmed?: true
  notice: string
  tags: string[]
  force_relay?: true
  mode: 'p2p' | 'cloud'
}

/** The reply to leaving a room: what the user has earned there. */
export interface SettleResult {
  settled: boolean
  exp: number
  minutes: number
  game: string
  total_exp: number
  new_medals: (Required<HonorMedal> & { description: string })[]
}

/** A stay that the user may still rate. */
export interface PendingRating {
  room_id: number
  title: string
  game: string
  host_user_id: number
  link_mode: string
  latency_ms?: number | null
  left_at: string
}

export interface RoomRatingRequest {
  score?: number
  comment: string
  link_mode: string
  latency_ms: number | null
  voice_score: number | null
  network_score: number | null
}

export interface RoomRating {
  id: number
  room_id: number
  score: number | null
  comment?: string
  link_mode: string
  latency_ms: number | null
  voice_score?: number | null
  network_score?: number | null
  created_at?: string
}

export interface RoomInviteResult {
  sent: { target: 'user' | 'club'; id: number }[]
  failed: { target: 'user' | 'club'; id: number; reason?: string }[]
}

export interface LuckyBagPrize {
  kind: 'ticket' | 'points' | 'physical'
  name: string
  quantity: number
  validity_days?: number
  description: string
}

export interface LuckyBagStatus {
  claimed: boolean
  can_claim: boolean
  /** The reason why the user can't claim, as a text for the user. */
  reason: string
  claim?: { won: boolean; prize?: Pick<LuckyBagPrize, 'name'> & Partial<LuckyBagPrize> }
}

export interface LuckyBagClaimResult {
  won: boolean
  prize?: LuckyBagPrize
  miss_text?: string
}
