import type { CatalogGame, Sticker, StickerPack } from '@vostrala/api/records/catalog'
import type { CatalogCache } from '../../bridge'
import { isRecord, isText } from '../ipc/read'

const isBoolean = (value: unknown) => typeof value === 'boolean'

const isGame = (value: unknown): value is CatalogGame =>
  isRecord(value) &&
  [value.code, value.name, value.cover_url, value.logo_url, value.summary].every(isText) &&
  [value.launch_win, value.launch_mac].every(isBoolean) &&
  (value.steam_app_id === null || Number.isSafeInteger(value.steam_app_id))

const isPack = (value: unknown): value is StickerPack =>
  isRecord(value) && [value.code, value.name, value.cover_url].every(isText)

const isSticker = (value: unknown): value is Sticker =>
  isRecord(value) &&
  Number.isSafeInteger(value.id) &&
  isText(value.url) &&
  (value.keyword === undefined || isText(value.keyword))

function keepValid<Entry>(list: unknown, isValid: (entry: unknown) => entry is Entry) {
  const given: unknown[] | null = Array.isArray(list) ? list : null
  const entries = (given ?? []).filter(isValid)
  return { entries, isWhole: entries.length === given?.length }
}

/** Drops invalid entries. A list that has lost an entry also loses its version, so that it is fetched again. */
export function validateCatalog(value: unknown): CatalogCache {
  const given = isRecord(value) ? value : {}
  const games = keepValid(given.games, isGame)
  const packs = keepValid(given.stickerPacks, isPack)
  const stickers = packs.entries.map((pack) => keepValid(pack.stickers, isSticker))
  const isWhole = packs.isWhole && stickers.every((list) => list.isWhole)
  const versionOf = (version: unknown, isKnown: boolean) => (isKnown && isText(version) ? version : null)
  return {
    gamesVersion: versionOf(given.gamesVersion, games.isWhole),
    games: games.entries,
    stickersVersion: versionOf(given.stickersVersion, isWhole),
    stickerPacks: packs.entries.map((pack, index) => ({ ...pack, stickers: stickers[index]!.entries })),
  }
}
