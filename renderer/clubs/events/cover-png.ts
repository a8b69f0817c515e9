import { bridge } from '../../core/bridge'
import { readAsPng } from '../../core/data-url'

/** A picture of any kind as a PNG data URL. The main process fetches it: a page can't read what other origins send. */
export async function coverToPng(url: string): Promise<string> {
  const picture = new Image()
  // Not by `fetch`, which the page's policy keeps from data URLs.
  picture.src = await bridge().app.readImage(url)
  await picture.decode().catch(() => {})
  const { naturalWidth: width, naturalHeight: height } = picture
  if (!width || !height) throw new Error('无法读取这张图片')

  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('无法处理这张图片')
  context.drawImage(picture, 0, 0)
  return readAsPng(canvas)
}
