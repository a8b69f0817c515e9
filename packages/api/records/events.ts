export interface Event {
  id: number
  slug: string
  title: string
  eyebrow?: string
  game: string
  description: string
  /** A rich-text document, like `rules_doc`. */
  introduction_doc: unknown
  rules: string
  rules_doc: unknown
  starts_at: string
  ends_at: string
  enroll_starts_at?: string
  enroll_ends_at?: string
  /** `ongoing`, `ended`, or any state before the event begins. */
  status: string
  tier?: string
  /** Null for an event of the platform itself. */
  club_id: number | null
  club_name?: string
  club_event_share_template?: string
  registration_count: number
  /** 0 or less when unlimited. */
  capacity: number
  cover_url?: string
  thumbnail_url?: string
  accent_color?: string
  self_service_teams: boolean
  /** 0 when unlimited. */
  team_member_limit: number
  external_signup_url?: string
  qq_group?: string
  emergency_contact_qq?: string
}

export type EventTeamRole = 'captain' | 'member' | 'substitute'

export interface EventRegistration {
  event_id: number
  status: 'pending' | 'confirmed' | 'checked_in' | 'no_show'
  team_id: number | null
  team_name?: string
  role?: EventTeamRole
  /** The address of the event's panel for this player. */
  panel_url?: string
}

export interface RegistrationDefaults {
  team_name?: string
  contact_qq?: string
  contact_phone?: string
  game_nicknames?: { game: string; game_nickname: string }[]
}

export interface RegistrationsReply {
  items?: EventRegistration[]
  defaults?: RegistrationDefaults
}

export interface EventListReply {
  items?: Event[]
  registered_event_ids?: number[]
  my_registrations?: EventRegistration[]
}

export interface EventRegistrationRequest {
  team_name: string
  contact_qq: string
  note: string
  game_nickname: string
  contact_phone: string
  team_id?: number
  team_role?: string
}

export interface EventTeam {
  id: number
  name: string
  tag: string
  about: string
  is_locked: boolean
  member_count: number
  captain_nickname: string
}

export interface EventTeamList {
  items: EventTeam[]
  team_member_limit: number
  self_service_teams: boolean
}

export interface EventStage {
  id: number
  ordinal: number
  name: string
  finished_count: number
  match_count: number
}

export interface EventMatch {
  id: number
  stage_id: number
  /** `main`, `winners`, `losers`, `grand_final`, `consolation`, or `group:` and a number. */
  bracket: string
  round: number
  ordinal: number
  /** `live`, `finished`, or any state before the match begins. */
  status: string
  home_team_id: number | null
  away_team_id: number | null
  winner_team_id: number | null
  home_name: string
  away_name: string
  home_score: number
  away_score: number
  scheduled_at?: string
  stream_url?: string
  note?: string
}

export interface EventBracket {
  teams: unknown[]
  stages: EventStage[]
  matches: EventMatch[]
}

/** A result that the user reported. */
export interface MatchResultEntry {
  id: number
  match_id: number
  home_name: string
  away_name: string
  home_score: number
  away_score: number
  status: 'pending' | 'approved' | 'rejected'
  review_note?: string
}

export interface MatchResultRequest {
  home_score: number
  away_score: number
  winner_team_id: number | null
  /** A picture as data URL, or empty. */
  evidence: string
  note: string
}
