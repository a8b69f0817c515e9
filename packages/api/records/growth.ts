export interface Medal {
  id: number
  /** `exp`: a title that is earned by playing one game. `honor`: a title that is awarded, for example at an event. */
  kind: 'exp' | 'honor'
  /** Empty for a medal that doesn't belong to one game. */
  game: string
  name: string
  description: string
  icon_url: string
  /** #rrggbb, or empty. */
  color: string
  rarity: string
  exp_required: number
  sort_order: number
  current_exp: number
  owned: boolean
  awarded_at?: string
  note?: string
}

/** A medal that the user wears: slot 0 is the main one, the slots above hold honours. */
export interface MedalDisplay {
  game: string
  medal_id: number
  slot: number
}

export interface GameGrowth {
  game: string
  exp: number
  minutes: number
  rooms_played: number
}

export interface Growth {
  totals: Omit<GameGrowth, 'game'>
  games: GameGrowth[]
  /** The medals that the user owns. */
  medals: (Pick<Medal, 'id' | 'game' | 'name' | 'description' | 'icon_url' | 'color' | 'rarity'> &
    Partial<Medal>)[]
  medal_displays: MedalDisplay[]
  monthly?: {
    /** How many minutes per month earn experience in each game. */
    cap_minutes?: number
    exp_per_minute: number
    per_game: { game: string; used_minutes: number }[]
  }
}

export interface ExpLedgerEntry {
  id: number
  points_delta: number
  game: string
  reason: 'room_time' | 'event_award' | 'admin_adjust'
  room_title: string
  event_title: string
  note: string
  operator_nickname: string
  created_at: string
}

export interface LeaderboardQuery {
  period?: 'month' | 'all'
  game?: string
  club_id?: number | null
}

export interface LeaderboardRow {
  rank: number
  user_id: number
  exp: number
  minutes: number
}

export interface LeaderboardPage {
  items: LeaderboardRow[]
  /** Null when the user isn't on this board. */
  me: Omit<LeaderboardRow, 'minutes'> | null
  /** The rows next to the user's own. */
  around: LeaderboardRow[]
  total: number
}
