import type { IpcRegistry } from '../ipc/registry'
import type { ImageOperations } from './operations'
import { readPng, readWebAddress } from './read'

export function registerImageIpc(registry: IpcRegistry, images: ImageOperations) {
  registry.handle('app:read-image', {
    from: 'window-frame',
    read: (url) => [readWebAddress(url)],
    run: ([url], { contents }) => images.fetchImageAsDataUrl(url, contents),
  })
  registry.handle('app:copy-image', {
    from: 'window-frame',
    read: (image) => [readPng(image)],
    run: ([image]) => images.copyImage(image),
  })
  registry.handle('app:save-image', {
    from: 'window-frame',
    read: (image) => [readPng(image)],
    run: ([image], { window }) => images.saveImage(image, window!),
  })
}
