import type { IpcRegistry } from '../ipc/registry'
import type { Catalog } from './catalog'

export function serveCatalog(registry: IpcRegistry, catalog: Catalog) {
  registry.handle('catalog:get', {
    from: 'anyone',
    run() {
      const current = catalog.getCatalog()
      void catalog.media.prefetchMedia(current)
      return catalog.media.toMediaUrl(current)
    },
  })
  registry.handle('catalog:refresh', { from: 'anyone', run: () => catalog.refreshCatalog() })
  catalog.events.on('changed', (changed) => registry.broadcastToWindows('catalog:changed', changed))
}
