import { EventEmitter } from 'node:events'
import path from 'node:path'
import type { CatalogReply } from '@vostrala/api/content'
import type { CatalogCache } from '../../bridge'
import { readTextSync } from '../system/locked-files'
import { createSaver } from '../system/saver'
import { createCatalogApi } from './api'
import { createMediaCache, type Fetch } from './media'
import { validateCatalog } from './validate'

const REFRESH_PERIOD = 6 * 60 * 60 * 1000
/** The first refresh waits this long: the pictures of a new catalog would slow down the opening of the first window. */
const FIRST_REFRESH_DELAY = 1000
const SAVE_AGAIN_DELAY = 2000

interface Deps {
  /** The user-data directory. */
  directory: () => string
  fetch: Fetch
}

export type Catalog = ReturnType<typeof createCatalog>

/** Returns the new list with its version. Null if the list hasn't changed or the request has failed. */
async function readChange(reply: Promise<CatalogReply>, failure: string) {
  try {
    const { changed, version, items } = await reply
    return changed === true ? { version, items } : null
  } catch (error) {
    console.warn(failure, error)
    return null
  }
}

/** The platform's games and sticker packs, kept on the disk with their pictures. */
export function createCatalog({ directory, fetch }: Deps) {
  const media = createMediaCache({ folder: () => path.join(directory(), 'media'), fetch })
  const events = new EventEmitter<{ changed: [CatalogCache] }>()
  const filePath = () => path.join(directory(), 'catalog.json')
  let apiBase = ''
  const api = createCatalogApi({ base: () => apiBase, fetch })
  let current: CatalogCache | null = null
  let refresh: Promise<void> | null = null
  let timer: NodeJS.Timeout | null = null
  let firstRefresh: NodeJS.Timeout | undefined
  const saver = createSaver({
    file: filePath,
    text: () => `${JSON.stringify(current)}\n`,
    delay: SAVE_AGAIN_DELAY,
    failure: '保存目录缓存失败',
  })

  function readCatalog(): unknown {
    try {
      return JSON.parse(readTextSync(filePath()))
    } catch {
      return null
    }
  }

  function getCatalog(): CatalogCache {
    if (current) return current
    current = validateCatalog(readCatalog())
    if (current.games.length === 0) current.gamesVersion = null
    if (current.stickerPacks.length === 0) current.stickersVersion = null
    return current
  }

  function saveCatalog(patch: { [Field in keyof CatalogCache]?: unknown }): CatalogCache {
    current = validateCatalog({ ...getCatalog(), ...patch })
    saver.saveNow()
    return current
  }

  async function syncCatalog() {
    const { gamesVersion, stickersVersion } = getCatalog()
    const [games, stickers] = await Promise.all([
      readChange(api.getGameCatalog({ version: gamesVersion ?? '' }), '拉游戏目录失败'),
      readChange(api.getStickerCatalog({ version: stickersVersion ?? '' }), '拉表情包目录失败'),
    ])
    if (!games && !stickers) {
      void media.prefetchMedia(getCatalog())
      return
    }
    const catalog = saveCatalog({
      ...(games && { gamesVersion: games.version, games: games.items }),
      ...(stickers && { stickersVersion: stickers.version, stickerPacks: stickers.items }),
    })
    void media.prefetchMedia(catalog)
    media.pruneMedia(catalog)
    events.emit('changed', media.toMediaUrl(catalog))
  }

  /** Callers at the same time share one refresh. */
  function refreshCatalog(): Promise<void> {
    clearTimeout(firstRefresh)
    refresh ??= syncCatalog().finally(() => (refresh = null))
    return refresh
  }

  return {
    getCatalog,
    refreshCatalog,
    media,
    /** `changed` carries the catalog as pages see it. */
    events,

    startCatalogRefresh(base: string) {
      apiBase = base
      firstRefresh = setTimeout(() => void refreshCatalog(), FIRST_REFRESH_DELAY).unref()
      timer ??= setInterval(() => void refreshCatalog(), REFRESH_PERIOD).unref()
    },
  }
}
