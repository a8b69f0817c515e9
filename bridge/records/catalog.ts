import type { CatalogGame, StickerPack } from '@vostrala/api/records/catalog'

export interface CatalogCache {
  gamesVersion: string | null
  games: CatalogGame[]
  stickersVersion: string | null
  stickerPacks: StickerPack[]
}

export type GameLaunchState =
  | { state: 'unsupported' | 'needs-pick' | 'no-steam' }
  | { state: 'ready'; via: 'steam' }
  | { state: 'ready'; via: 'path'; steamAvailable: boolean }

export type GameLaunchReply = { ok: true } | { ok: false; reason: GameLaunchState }
