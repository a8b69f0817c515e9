import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { isRecord, isText } from '../ipc/read'

interface MediaItem {
  url: string
  /** As the server said at the last download; empty before the first. */
  type: string
}

export const INDEX_FILE = 'index.json'

function readItems(value: unknown): [string, MediaItem][] {
  return Object.entries(isRecord(value) ? value : {}).flatMap(([hash, item]) =>
    isRecord(item) && isText(item.url) && item.url !== ''
      ? [[hash, { url: item.url, type: isText(item.type) ? item.type : '' }]]
      : [],
  )
}

/** Where the pictures in the media folder come from. */
export function createMediaIndex(folder: () => string) {
  let loaded: Map<string, MediaItem> | null = null
  let isDirty = false

  function loadMediaIndex() {
    if (loaded) return loaded
    try {
      loaded = new Map(readItems(JSON.parse(readFileSync(path.join(folder(), INDEX_FILE), 'utf8'))))
    } catch {
      loaded = new Map()
    }
    return loaded
  }

  return {
    get: (hash: string) => loadMediaIndex().get(hash),

    /** What is left out stays as it was. */
    update(hash: string, item: Partial<MediaItem> & { url: string }) {
      const known = loadMediaIndex().get(hash)
      const next = { type: '', ...known, ...item }
      if (known?.url === next.url && known.type === next.type) return
      loadMediaIndex().set(hash, next)
      isDirty = true
    },

    keepOnly(hashes: ReadonlySet<string>) {
      for (const hash of loadMediaIndex().keys()) {
        if (hashes.has(hash)) continue
        loadMediaIndex().delete(hash)
        isDirty = true
      }
    },

    saveMediaIndex() {
      if (!isDirty) return
      isDirty = false
      const file = path.join(folder(), INDEX_FILE)
      try {
        mkdirSync(folder(), { recursive: true })
        writeFileSync(file, `${JSON.stringify(Object.fromEntries(loadMediaIndex()))}\n`)
      } catch (error) {
        console.warn('保存媒体缓存索引失败', error)
      }
    },
  }
}
