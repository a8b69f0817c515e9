/*
 * Lets pages read the update state, start a download and install the result.
 */
import type { IpcRegistry } from '../ipc/registry'
import type { Updater } from './updater'

export function serveUpdates(registry: IpcRegistry, updater: Updater) {
  registry.handle('update:state', { from: 'anyone', run: updater.getUpdateState })
  registry.handle('update:download', {
    from: 'anyone',
    // Anything but 'internal' becomes undefined, so a page cannot name an arbitrary channel.
    read: (channel) => [channel === 'internal' ? channel : undefined],
    run: ([channel]) => updater.checkAndDownloadUpdate(channel),
  })
  registry.on('update:install', { from: 'anyone', run: () => void updater.quitAndInstallUpdate() })
}
