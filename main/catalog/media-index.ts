import path from 'node:path'
import { isRecord, isText } from '../ipc/read'
import { readTextSync } from '../system/locked-files'
import { createSaver } from '../system/saver'

interface MediaItem {
  url: string
  /** The content type of the last download, or empty before the first one. */
  type: string
}

export const INDEX_FILE = 'index.json'

/** Changes are collected for this long: each write takes time, and a new catalog brings hundreds of pictures. */
const SAVE_DELAY = 1000

/** Only printable ASCII is accepted: the type is later sent as a header, where other characters can cause an error. */
const isPictureType = (value: unknown): value is string => isText(value) && /^image\/[ -~]+$/i.test(value)

function readItems(value: unknown): [string, MediaItem][] {
  return Object.entries(isRecord(value) ? value : {}).flatMap(([hash, item]) =>
    isRecord(item) && isText(item.url) && item.url !== ''
      ? [[hash, { url: item.url, type: isPictureType(item.type) ? item.type : '' }]]
      : [],
  )
}

/** Stores the address and the content type of each picture in the media folder. */
export function createMediaIndex(folder: () => string) {
  let loaded: Map<string, MediaItem> | null = null
  const file = () => path.join(folder(), INDEX_FILE)
  const saver = createSaver({
    file,
    text: () => `${JSON.stringify(Object.fromEntries(loadMediaIndex()))}\n`,
    delay: SAVE_DELAY,
    failure: '保存媒体缓存索引失败',
  })

  function loadMediaIndex(): Map<string, MediaItem> {
    if (loaded) return loaded
    try {
      loaded = new Map(readItems(JSON.parse(readTextSync(file()))))
    } catch {
      loaded = new Map()
    }
    return loaded
  }

  return {
    get: (hash: string) => loadMediaIndex().get(hash),

    /** Fields that are missing in `item` keep their value. */
    update(hash: string, item: Partial<MediaItem> & { url: string }) {
      const known = loadMediaIndex().get(hash)
      const next = { type: '', ...known, ...item }
      if (known?.url === next.url && known.type === next.type) return
      loadMediaIndex().set(hash, next)
      saver.saveSoon()
    },

    keepOnly(hashes: ReadonlySet<string>) {
      for (const hash of loadMediaIndex().keys()) {
        if (hashes.has(hash)) continue
        loadMediaIndex().delete(hash)
        saver.saveSoon()
      }
    },

    saveMediaIndex: saver.savePending,
  }
}
