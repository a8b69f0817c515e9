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
  /** The medals by game code. The empty key holds the medals that are known without a game. */
  medals: Record<string, MedalSlot>
  /** When the newest data for this entry was seen, in milliseconds. */
  seen_at: number
  /** When a lookup last covered the user, in milliseconds. 0 if none has. */
  checked_at: number
}
