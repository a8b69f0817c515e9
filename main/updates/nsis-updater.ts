/*
 * Makes sure that the kept block map describes the kept installer before the library compares it
 * with the new release. The map in the cache is tried first, then the one published for the
 * running version; if neither fits, the whole installer is downloaded.
 */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { gunzipSync, gzipSync } from 'node:zlib'
import { NsisUpdater } from 'electron-updater'
import { findMatchingNsisBlockMap } from './block-map'

const BLOCK_MAP_VERSION = '2'
const unpack = (bytes: Uint8Array): unknown => JSON.parse(gunzipSync(bytes).toString('utf8'))

/** The updater for Windows. It downloads only the changed parts if the kept installer matches its block map. */
export class CheckedNsisUpdater extends NsisUpdater {
  constructor(private readonly fetchBytes: (url: string) => Promise<Uint8Array>) {
    super()
  }

  protected override async differentialDownloadInstaller(
    ...args: Parameters<NsisUpdater['differentialDownloadInstaller']>
  ): Promise<boolean> {
    const [fileInfo, { updateInfoAndProvider }, , provider, oldInstaller] = args
    const cache = this.downloadedUpdateHelper?.cacheDir
    if (!cache) return super.differentialDownloadInstaller(...args)
    const kept = path.join(cache, 'current.blockmap')
    try {
      // A missing or damaged file counts as no map, which leads to a fetch instead of a failure.
      const held = await readFile(kept)
        .then(unpack)
        .catch(() => null)
      const fetchOld = async () => {
        const running = this.currentVersion.version
        const next = updateInfoAndProvider.info.version
        const [old] = await provider.getBlockMapFiles(fileInfo.url, running, next)
        return unpack(await this.fetchBytes(old!.href))
      }
      const map = await findMatchingNsisBlockMap(
        path.join(cache, oldInstaller),
        BLOCK_MAP_VERSION,
        held,
        fetchOld,
      )
      // A held map that matches comes back as the same object, so only a fetched one is written.
      if (map !== held) await writeFile(kept, gzipSync(JSON.stringify(map)))
    } catch (error) {
      console.warn('[updater] 无法增量下载，改为完整下载', error)
      // True tells the library to download the full installer.
      return true
    }
    return super.differentialDownloadInstaller(...args)
  }
}
