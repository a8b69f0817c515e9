import type { LoginResponse } from './session'

export interface IdentityItem {
  /** `phone`, `email`, `qq`, `wechat`, `steam` or another. */
  provider: string
  label: string
  bound: boolean
  /** For `email`, this is the address. */
  nickname: string
  bound_at?: string
  can_login: boolean
}

export interface Identities {
  items: IdentityItem[]
  /** Empty for a guest account. */
  phone: string
  has_password: boolean
  password_updated_at?: string
}

export interface OAuthProvider {
  provider: string
  label: string
  can_login: boolean
}

export interface OAuthStart {
  ticket_id: string
  auth_url: string
  /** The address of a picture that the user can scan instead of opening `auth_url`. */
  qr_url?: string
}

export interface OAuthTicket {
  /** `pending`, `failed`, `expired`; anything else means finished. */
  status: string
  message?: string
  login?: LoginResponse
}

export interface PhoneRecord {
  platform?: string
  version?: string
  ip?: string
  ip_location?: string
}

export interface QrLoginTicket {
  id: string
  secret?: string
  /** The text in the QR code. */
  url: string
  expires_in: number
}

export interface QrLoginState {
  status: string
  phone?: PhoneRecord | null
  login?: LoginResponse
}

export interface CaptchaConfig {
  required: boolean
  provider: string
  /** Ends with a slash. */
  endpoint: string
}

export interface SentCode {
  /** The code itself. Only test platforms send it. */
  debug_code?: string
  /** Seconds. */
  expires_in?: number
}

export interface RecoveryStart {
  recovery_token: string
  secret: string
  uri: string
}

export interface RecoveryCodes {
  recovery_codes: string[]
}

export type VerificationChannel = 'totp' | 'phone' | 'email'

export interface VerificationStatus {
  channels: { kind: VerificationChannel; label: string }[]
}

export interface MfaStatus {
  enabled: boolean
  recovery_remaining?: number
}

export interface TotpSetup {
  /** The address for authenticator apps. It is shown as a QR code. */
  uri: string
  secret: string
  /** `secret` in groups of characters, which are easier to type. */
  secret_formatted?: string
}

export interface RealnameVerification {
  /** 0 if there is no verification yet. */
  id: number
  status: 'none' | 'initializing' | 'pending' | 'passed' | 'failed' | 'expired' | 'cancelled'
  consent_version?: string
  verification_url?: string
  failure_reason?: string
  expires_at?: string
}

export interface RealnameRequest {
  name: string
  id_number: string
  consent: boolean
  consent_version?: string
}

export interface AvatarPreset {
  slug: string
  name: string
  category: string
  url: string
}

export interface SteamLibrary {
  linked: boolean
  /** True if Steam couldn't be read just now. The data is then from the last successful attempt. */
  stale: boolean
  synced_at?: string
  game_count: number
  total_playtime_minutes: number
  account_created_year?: number
  public: boolean
  games: { app_id: number; name: string; game_code: string; playtime_minutes: number }[]
}
