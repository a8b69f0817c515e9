export interface VoiceParticipantState {
  user_id: number
  mic: boolean
  deaf: boolean
  channel_id: number
  channel_revision: number
}

/** Gives access to a room's voice. Only valid for one channel and one revision of the user's membership in it. */
export interface VoiceToken {
  url: string
  token: string
  ice_servers: { urls: string | string[]; username?: string; credential?: string }[]
  /** The team's id; 0 or absent for the public channel. */
  channel_id?: number
  channel_revision?: number
  /** False when the host has muted the user. */
  can_publish?: boolean
  participants: VoiceParticipantState[]
}

export interface VoicePolicy {
  mute_all: boolean
  allow_unmute: boolean
}

export interface RoomTeamsSnapshot {
  /** Grows with every change of the room's teams. */
  revision: number
  teams: { id: number; name: string }[]
  /** `team_id` 0 means no team. */
  memberships: { user_id: number; team_id: number; revision: number }[]
  change?: { member_id: number; from_team_id: number; to_team_id: number; actor_id: number }
}

export interface RoomMediaAvailability {
  available: boolean
  match_id?: number
}

export interface MatchMediaStart {
  publisher_id: number
  grant: { url: string; token: string }
}

export interface MatchMediaStatus {
  /** `recording`, `ready`, `failed`, or any state in between. */
  recording_status: string
}
