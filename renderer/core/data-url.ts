/** Returns the file or picture as a data URL, which can be shown without loading anything. */
export const readAsDataUrl = (file: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(new Error('读取图片失败'))
    reader.readAsDataURL(file)
  })

/**
 * Returns what the canvas shows as the data URL of a PNG. The canvas's own `toDataURL` would freeze the page while it
 * encodes, on a slow machine for seconds.
 */
export async function readAsPng(canvas: HTMLCanvasElement): Promise<string> {
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
  // For a canvas that is too large, the browser gives null instead of an error.
  if (!png) throw new Error('无法生成 PNG 图片')
  return readAsDataUrl(png)
}
