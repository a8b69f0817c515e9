import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { App, BrowserWindow, Clipboard, ClipboardItem, Dialog, NativeImage, WebContents } from 'electron'
import type { ImageToCopy, ImageToSave } from '../../bridge'
import { refuse } from '../ipc/registry'
import { fetchPicture } from './fetch-picture'
import { MAX_IMAGE_BYTES, PNG_PREFIX } from './read'

interface Deps {
  electron: {
    app: Pick<App, 'getPath'>
    clipboard: Pick<Clipboard, 'write'>
    ClipboardItem: typeof ClipboardItem
    dialog: Pick<Dialog, 'showSaveDialog'>
    nativeImage: { createFromBuffer: (bytes: Buffer) => NativeImage }
  }
}

export type ImageOperations = ReturnType<typeof createImageOperations>

function pngFileName(suggested = ''): string {
  // File names can't contain these characters, at least on Windows.
  // oxlint-disable-next-line no-control-regex
  const allowed = (suggested || '截图').replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
  return `${allowed.slice(0, 60)}.png`
}

/** Operations on pictures that a page can't do by itself. */
export function createImageOperations({ electron }: Deps) {
  const { app, clipboard, ClipboardItem, dialog, nativeImage } = electron

  /** Decodes the PNG and encodes it anew, so that any other data in the page's file doesn't leave the client. */
  function decodePngDataUrl(dataUrl: string): Buffer {
    const image = nativeImage.createFromBuffer(Buffer.from(dataUrl.slice(PNG_PREFIX.length), 'base64'))
    return image.isEmpty() ? refuse('无法读取这张图片') : image.toPNG()
  }

  return {
    /** Loads a picture as a data URL. If a page draws a picture of another origin, it can't save the result. */
    async fetchImageAsDataUrl(url: string, page: WebContents): Promise<string> {
      const { type, bytes } = await fetchPicture(
        (signal) => page.session.fetch(url, { credentials: 'omit', signal }),
        { bytes: MAX_IMAGE_BYTES, milliseconds: 20_000 },
      )
      return `data:${type};base64,${bytes.toString('base64')}`
    },

    async copyImage({ dataUrl }: ImageToCopy): Promise<void> {
      const png = new Blob([new Uint8Array(decodePngDataUrl(dataUrl))], { type: 'image/png' })
      await clipboard.write([new ClipboardItem({ 'image/png': png })])
    },

    /** Returns the path of the new file, or null if the user has cancelled the dialog. */
    async saveImage({ dataUrl, suggestedName }: ImageToSave, window: BrowserWindow): Promise<string | null> {
      const png = decodePngDataUrl(dataUrl)
      const { canceled, filePath } = await dialog.showSaveDialog(window, {
        title: '保存图片',
        defaultPath: path.join(app.getPath('downloads'), pngFileName(suggestedName)),
        filters: [{ name: 'PNG 图片', extensions: ['png'] }],
      })
      if (canceled || !filePath) return null
      // The system's own message is English and contains a path.
      await writeFile(filePath, png).catch(() => refuse('图片保存失败，请换个位置再试'))
      return filePath
    },
  }
}
