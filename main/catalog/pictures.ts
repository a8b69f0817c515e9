import { createHash } from 'node:crypto'
import type { CatalogCache } from '../../bridge'

/** Makes the name of a picture's file from its web address. Pages load the picture with this name as the host. */
export const mediaHash = (url: string) => createHash('sha256').update(url).digest('hex').slice(0, 32)

export const isMediaHash = (text: string) => /^[0-9a-f]{32}$/.test(text)

/** Returns the catalog with each picture's web address replaced. Other addresses, such as data URLs, stay. */
export function replacePictures(catalog: CatalogCache, replace: (url: string) => string): CatalogCache {
  const next = (url: string) => (/^https?:\/\//i.test(url) ? replace(url) : url)
  return {
    ...catalog,
    games: catalog.games.map((game) => ({
      ...game,
      cover_url: next(game.cover_url),
      logo_url: next(game.logo_url),
    })),
    stickerPacks: catalog.stickerPacks.map((pack) => ({
      ...pack,
      cover_url: next(pack.cover_url),
      stickers: pack.stickers.map((sticker) => ({ ...sticker, url: next(sticker.url) })),
    })),
  }
}

export function catalogImageUrls(catalog: CatalogCache): string[] {
  const urls = new Set<string>()
  replacePictures(catalog, (url) => {
    urls.add(url)
    return url
  })
  return [...urls]
}
