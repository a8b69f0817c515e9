import { bridge } from '../../core/bridge'
import { readAsPng } from '../../core/data-url'

/** Converts any picture to a PNG data URL. The main process loads it, because a page can't read other origins. */
export async function coverToPng(url: string): Promise<string> {
  const picture = new Image()
  // The page's security policy forbids `fetch` for data URLs, so an `Image` reads this one.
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
