import { readdirSync, rmSync, statSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { CustomScheme } from 'electron'
import type { CatalogCache } from '../../bridge'
import { fetchPicture } from '../images'
import { renameOver } from '../system/locked-files'
import { createMediaIndex, INDEX_FILE } from './media-index'
import { catalogImageUrls, isMediaHash, mediaHash, replacePictures } from './pictures'

export type Fetch = (url: string, init?: RequestInit) => Promise<Response>

/** Pages load the catalog's pictures from here instead of the internet. */
export const mediaScheme = {
  scheme: 'vsl-media',
  privileges: { standard: true, secure: true, supportFetchAPI: true },
} satisfies CustomScheme

const PICTURE_LIMITS = { bytes: 8 * 1024 * 1024, milliseconds: 30_000 }
const PARALLEL_DOWNLOADS = 6

const temporaryName = (hash: string) => `${hash}.${process.pid}.tmp`

/** Guesses a type that the index has lost. Only SVG must be right: pages recognise other formats by their content. */
const guessType = (bytes: Buffer) =>
  bytes.toString('utf8', 0, 256).trimStart().startsWith('<') ? 'image/svg+xml' : 'image/webp'

export function createMediaCache({ folder, fetch }: { folder: () => string; fetch: Fetch }) {
  const index = createMediaIndex(folder)
  const running = new Map<string, Promise<boolean>>()
  const fileOf = (hash: string) => path.join(folder(), hash)

  /** Whether the picture is stored. An empty file doesn't count, because it is what a power cut may leave. */
  function isCached(hash: string) {
    try {
      return statSync(fileOf(hash)).size > 0
    } catch {
      return false
    }
  }

  /** Lists all files except the index and its temporary files, whose names begin in the same way. */
  function mediaFiles(): string[] {
    try {
      return readdirSync(folder()).filter((name) => !name.startsWith(INDEX_FILE))
    } catch {
      return []
    }
  }

  function remove(name: string) {
    try {
      rmSync(fileOf(name), { force: true })
    } catch {
      // The file may be in use. The next change of the catalog tries again to remove it.
    }
  }

  /** Removes the unfinished downloads of a client that was killed. */
  function removeLeftovers() {
    const own = new Set([...running.keys()].map(temporaryName))
    for (const name of mediaFiles()) if (name.endsWith('.tmp') && !own.has(name)) remove(name)
  }

  async function download(hash: string, url: string): Promise<boolean> {
    const temporary = path.join(folder(), temporaryName(hash))
    try {
      const { type, bytes } = await fetchPicture((signal) => fetch(url, { signal }), PICTURE_LIMITS)
      await mkdir(folder(), { recursive: true })
      // Without `flush`, a power cut could leave a file of zeros, which would never be downloaded again.
      await writeFile(temporary, bytes, { flush: true })
      await renameOver(temporary, fileOf(hash))
      index.update(hash, { url, type })
      return true
    } catch {
      await rm(temporary, { force: true }).catch(() => {})
      return false
    }
  }

  /** Downloads the picture unless it is stored, only once for all callers. Returns whether it is stored now. */
  async function downloadMediaItem(hash: string, url: string): Promise<boolean> {
    if (isCached(hash)) return true
    const known = running.get(hash)
    if (known) return known
    const own = download(hash, url).finally(() => running.delete(hash))
    running.set(hash, own)
    return own
  }

  async function readPicture(hash: string): Promise<Buffer | null> {
    const bytes = await readFile(fileOf(hash)).catch(() => null)
    return bytes?.length ? bytes : null
  }

  return {
    async prefetchMedia(catalog: CatalogCache): Promise<void> {
      removeLeftovers()
      const missing = catalogImageUrls(catalog).filter((url) => !isCached(mediaHash(url)))
      const next = missing.values()
      async function work() {
        for (const url of next) await downloadMediaItem(mediaHash(url), url)
      }
      await Promise.all(Array.from({ length: PARALLEL_DOWNLOADS }, work))
      index.saveMediaIndex()
    },

    /** Removes the pictures that the catalog no longer shows. */
    pruneMedia(catalog: CatalogCache) {
      const hashes = new Set(catalogImageUrls(catalog).map(mediaHash))
      const kept = new Set([...hashes, ...[...running.keys()].map(temporaryName)])
      for (const name of mediaFiles()) if (!kept.has(name)) remove(name)
      index.keepOnly(hashes)
      index.saveMediaIndex()
    },

    /** Replaces the pictures' addresses by those of this cache. A missing picture is loaded when a page asks for it. */
    toMediaUrl(catalog: CatalogCache): CatalogCache {
      const forPages = replacePictures(catalog, (url) => {
        const hash = mediaHash(url)
        index.update(hash, { url })
        return `${mediaScheme.scheme}://${hash}`
      })
      index.saveMediaIndex()
      return forPages
    },

    async serveMediaRequest({ method, url }: Request): Promise<Response> {
      if (method !== 'GET') return new Response(null, { status: 405 })
      const missing = () => new Response(null, { status: 404, headers: { 'cache-control': 'no-store' } })
      const hash = new URL(url).hostname
      // The hash becomes a file name, so it must not be a path.
      if (!isMediaHash(hash)) return missing()
      let bytes = await readPicture(hash)
      const source = index.get(hash)?.url
      if (!bytes && source && (await downloadMediaItem(hash, source))) bytes = await readPicture(hash)
      if (!bytes) return missing()
      return new Response(new Uint8Array(bytes), {
        headers: {
          'content-type': index.get(hash)?.type || guessType(bytes),
          'cache-control': 'public, max-age=31536000, immutable',
        },
      })
    },
  }
}
