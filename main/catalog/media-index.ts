import path from 'node:path'
import { isRecord, isText } from '../ipc/read'
import { readTextSync } from '../system/locked-files'
import { createSaver } from '../system/saver'

interface MediaItem {
  url: string
  /** As the server said at the last download; empty before the first. */
  type: string
}

export const INDEX_FILE = 'index.json'

/** Each write waits for the disk, and a new catalog brings hundreds of pictures. */
const SAVE_DELAY = 1000

/** It becomes a header, and a reply with other characters in one can't be made. */
const isPictureType = (value: unknown): value is string => isText(value) && /^image\/[ -~]+$/i.test(value)

function readItems(value: unknown): [string, MediaItem][] {
  return Object.entries(isRecord(value) ? value : {}).flatMap(([hash, item]) =>
    isRecord(item) && isText(item.url) && item.url !== ''
      ? [[hash, { url: item.url, type: isPictureType(item.type) ? item.type : '' }]]
      : [],
  )
}

/** Where the pictures in the media folder come from. */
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

    /** What is left out stays as it was. */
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
