/**
 * Describes the data of signing in and of the signed-in account. A LoginResponse brings only a
 * short `me`, while MeResponse holds the full user, the clubs and the current room. These are
 * plain types, so nothing checks a reply against them at run time.
 */
export interface CurrentUser {
  id: number
  nickname: string
  avatar_url: string
  passport_id: string
  phone: string | null
  email: string | null
  has_password: boolean
  realname_verified: boolean
  created_at: string
  /**
   * Lets other fields through as `unknown`. A misspelt field name therefore still compiles and
   * must be caught by eye.
   */
  [field: string]: unknown
}

export interface ClubMembership {
  club_id: number
  access_until: string | null
  joined_at: string | null
  banned_at: string | null
  subscribed: boolean
}

/** The one room that the server says this user is in. */
export interface ActiveRoom {
  id: number
  title: string
}

/** A club of which the user is agent or steward. */
export interface StaffClub {
  id: number
  name?: string
  avatar_url?: string | null
  [field: string]: unknown
}

export interface MeResponse {
  user: CurrentUser
  /**
   * The club's id is called `id` here but `club_id` in ClubMembership, so `{ id: 7 }` has to
   * become `{ club_id: 7 }`. Check for null before looping.
   */
  clubs: ({ id: number } & Omit<ClubMembership, 'club_id'>)[] | null
  agent_clubs?: StaffClub[]
  steward_clubs?: StaffClub[]
  active_room?: ActiveRoom | null
}

export interface DeviceInfo {
  version: string
  platform: string
  arch: string
  device_id: string
  device_hash: string
}

export interface LoginResponse {
  /**
   * Since every field is optional, the compiler doesn't tie `mfa_challenge` or `token` to this
   * flag.
   */
  mfa_required?: boolean
  mfa_challenge?: string
  token?: string
  me?: { user: Pick<CurrentUser, 'id' | 'nickname' | 'avatar_url'> }
  is_new_user?: boolean
}

export interface LoginOutcome {
  isNew: boolean
  /** Present only when a second factor is required. */
  mfaChallenge?: string
}

export interface FeatureFlags {
  account_recovery: boolean
  sms: boolean
  email: boolean
  realname: boolean
  invoices: boolean
  cloud_hosts: boolean
  oauth: boolean
  payments: boolean
  ticket_purchase: boolean
  ticket_usage: boolean
  club_checkins: boolean
  club_gatherings: boolean
  club_service_ai: boolean
  club_referrals: boolean
  account_changes: boolean
  totp_binding: boolean
  reputation: boolean
  registration: boolean
}
