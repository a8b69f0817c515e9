export interface HonorMedal {
  id?: number
  name: string
  icon_url?: string
  rarity?: string
  color?: string
}

export interface MainMedal {
  /** 0 when only the name is known. */
  id: number
  name: string
  icon_url: string
  rarity: string
  color: string
}

export interface MedalSlot {
  medal: MainMedal | null
  honor: HonorMedal[]
}

/** What the client knows of one user, gathered from the replies that mention them. */
export interface PeopleEntry {
  id: number
  nickname: string
  avatar_url: string
  /** By game code; the empty key holds what is known without a game. */
  medals: Record<string, MedalSlot>
  /** When the newest data for this entry was seen, in milliseconds. */
  seen_at: number
  /** Milliseconds: when a lookup last covered the user; 0 when never. */
  checked_at: number
}
