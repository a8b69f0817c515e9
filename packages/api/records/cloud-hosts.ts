export interface CloudHostVersion {
  /** Sent as `egg_type_id` when a host is created. */
  id: number
  version: string
  subver: string
  prerelease: boolean
}

export interface CloudHostServer {
  name: string
  desc: string
  icon_url: string
  versions: CloudHostVersion[]
}

export interface CloudHostType {
  /** `mc_mod` and `mc_fabric` are the Minecraft servers for the two families of mods. */
  name: string
  desc: string
  servers: CloudHostServer[]
}

export interface CloudHostGroup {
  key: string
  title: string
  icon_url: string
  types: CloudHostType[]
}

export interface CloudHostCatalog {
  groups: CloudHostGroup[]
}

export interface ModpackSummary {
  source: string
  pack_id: string
  chinese_name: string
  desc: string
  icon_url: string
  loaders: string[]
  game_versions: string[]
  publish_url: string
}

export interface ModpackPage {
  total_records: number
  records: ModpackSummary[]
}

export interface ModpackVersion {
  version_id: string | number
  version: string
  loader: string
  game_version: string
}

export interface ModpackDetail {
  versions: ModpackVersion[]
  source_url: string
  donation_url: string
}

export interface CloudHostCreateRequest {
  egg_type_id: number
  room_id: number
  modpack?: {
    pack_source: string
    pack_id: string
    pack_version_id: string | number
    pack_name: string
    loader: string
    game_version: string
  }
}

/** One of the user's rented hosts. */
export interface CloudHost {
  id: number
  /** `creating`, `ready`, `failed` or another state. */
  status: string
  game_title: string
  /** False when the host doesn't fit the room's game. */
  compatible: boolean
  attached_room: { id: number; title: string; player_count: number } | null
  created_at: string
  failure_reason: string
  web_url: string
  lan_ip: string
  game_port: number
}

export interface CloudHostList {
  items: CloudHost[]
  active_count: number
  limit: number
}

export interface CloudGameStatus {
  state: 'online' | 'offline' | 'starting' | 'unknown'
  /** The machine's own state, such as `booting`. */
  host_status?: string
  mc?: {
    /** The server's message of the day, with formatting codes. */
    motd: string
    edition: string
    /** A PNG picture as data URL. */
    icon: string
    delay: number
    version: string
    online: number
    max: number
  }
}
