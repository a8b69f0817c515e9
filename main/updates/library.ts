import { net } from 'electron'
import type { UpdaterLibrary } from './updater'

async function fetchBytes(url: string): Promise<Uint8Array> {
  const reply = await net.fetch(url)
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
  return new Uint8Array(await reply.arrayBuffer())
}

/** The updating library takes longer to load than the rest of the client, and most runs never need it. */
export async function loadUpdaterLibrary(platform: NodeJS.Platform): Promise<UpdaterLibrary> {
  if (platform === 'win32') return new (await import('./nsis-updater')).CheckedNsisUpdater(fetchBytes)
  return new (await import('electron-updater')).MacUpdater()
}
