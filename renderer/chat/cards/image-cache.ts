import { reactive, shallowReactive } from 'vue'

interface ImageCacheEntry {
  /** An object URL; empty until the picture has arrived. */
  url: string
  error: string
  loading: boolean
  bytes: number
}

/** Caches the viewer's pictures. Above `maxBytes`, the least recently viewed are removed, never the one on screen. */
export function createImageBlobCache(
  fetchImage: (messageId: number) => Promise<Blob>,
  currentId: () => number | null,
  maxBytes = 64 * 1024 * 1024,
) {
  /** By message id, the least recently viewed first. */
  const entries = shallowReactive(new Map<number, ImageCacheEntry>())
  const loads = new Map<number, Promise<void>>()

  function remove(id: number) {
    const url = entries.get(id)?.url
    if (url) URL.revokeObjectURL(url)
    entries.delete(id)
    loads.delete(id)
  }

  function evict() {
    let total = [...entries.values()].reduce((sum, { bytes }) => sum + bytes, 0)
    for (const [id, { bytes }] of entries) {
      if (total <= maxBytes) return
      if (id === currentId()) continue
      remove(id)
      total -= bytes
    }
  }

  async function fill(id: number, entry: ImageCacheEntry) {
    const blob = await Promise.resolve(id)
      .then(fetchImage)
      .catch(() => null)
    if (entries.get(id) !== entry) return
    loads.delete(id)
    entry.loading = false
    if (!blob) return void (entry.error = '图片不可用')
    entry.url = URL.createObjectURL(blob)
    entry.bytes = blob.size
    evict()
  }

  /** Loads a picture into its entry. Never rejects: a failure is written to the entry's `error`. */
  function load(id: number): Promise<void> {
    const known = entries.get(id)
    if (known?.url) {
      entries.delete(id)
      entries.set(id, known)
      return Promise.resolve()
    }
    if (!loads.has(id)) {
      const entry = reactive({ url: '', error: '', loading: true, bytes: 0 })
      entries.set(id, entry)
      loads.set(id, fill(id, entry))
    }
    return loads.get(id)!
  }

  function retain(ids: ReadonlySet<number>) {
    for (const id of entries.keys()) if (!ids.has(id)) remove(id)
  }

  return { entries, load, retain, clear: () => retain(new Set()) }
}
