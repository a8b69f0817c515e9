/**
 * Describes catalogue games and sticker packs. Index signatures on both let fields that aren't
 * named here through as `unknown`, to be checked before use.
 */
export interface CatalogGame {
  code: string
  name: string
  cover_url: string
  logo_url: string
  summary: string
  launch_win: boolean
  launch_mac: boolean
  steam_app_id: number | null
  process_win?: string[]
  process_mac?: string[]
  [field: string]: unknown
}

export interface Sticker {
  id: number
  url: string
  keyword?: string
}

export interface StickerPack {
  code: string
  name: string
  cover_url: string
  stickers: Sticker[]
  [field: string]: unknown
}
