import { net } from 'electron'
import { endSilentRequests, fetchBytes, type LibraryRequests } from './silent-requests'
import type { UpdaterLibrary } from './updater'

async function loadFor(platform: NodeJS.Platform) {
  if (platform !== 'win32') return new (await import('electron-updater')).MacUpdater()
  const { CheckedNsisUpdater } = await import('./nsis-updater')
  return new CheckedNsisUpdater((url) => fetchBytes((...request) => net.fetch(...request), url))
}

/** Loads the updating library. This takes longer than loading the rest of the client, and most runs never need it. */
export async function loadUpdaterLibrary(platform: NodeJS.Platform): Promise<UpdaterLibrary> {
  const updater = await loadFor(platform)
  endSilentRequests((updater as unknown as { httpExecutor: LibraryRequests }).httpExecutor)
  return updater
}
