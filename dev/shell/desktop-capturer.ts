import type { DesktopCapturer, DesktopCapturerSource, SourcesOptions } from 'electron'
import { complete } from './missing'
import { NativeImage } from './native-image'
import { screen } from './screen'
import { windows } from './windows'

/** How long the list takes here. The real shell takes a picture of each window for it, which can take seconds. */
const LISTING_MS = 500

/** Returns a picture of this size in one colour, because nothing depends on its content. */
function thumbnail({ width, height }: { width: number; height: number }) {
  if (width === 0 || height === 0) return NativeImage.createEmpty()
  return NativeImage.createFromBitmap(
    Buffer.alloc(width * height * 4, Buffer.from([0x40, 0x30, 0x20, 0xff])),
    { width, height },
  )
}

export const desktopCapturer = complete('desktopCapturer', {
  /** Returns the displays and the client's visible windows, which have the same ids as in `getMediaSourceId`. */
  async getSources({ types, thumbnailSize = { width: 150, height: 150 } }: SourcesOptions) {
    await new Promise((resolve) => setTimeout(resolve, LISTING_MS))
    const picture = thumbnail(thumbnailSize) as unknown as DesktopCapturerSource['thumbnail']
    const source = (id: string, name: string, displayId = ''): DesktopCapturerSource => ({
      id,
      name,
      display_id: displayId,
      thumbnail: picture,
      appIcon: NativeImage.createEmpty() as unknown as DesktopCapturerSource['appIcon'],
    })
    return [
      ...(types.includes('screen')
        ? screen.getAllDisplays().map(({ id }) => source(`screen:${id}:0`, `Screen ${id}`, String(id)))
        : []),
      ...(types.includes('window')
        ? [...windows.values()]
            .filter((window) => window.isVisible())
            .map((window) => source(window.getMediaSourceId(), window.getTitle()))
        : []),
    ]
  },
} satisfies Pick<DesktopCapturer, 'getSources'>)
