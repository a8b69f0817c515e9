import type { CropSelection, Size } from './geometry'

const MAX_SIDE = 4096
const QUALITY = 0.92
/** Rounding errors can put an edge this many pixels outside the picture. */
const SLACK = 0.001

function liesInside({ x, y, width, height }: CropSelection, picture: Size): boolean {
  return (
    [x, y, width, height, picture.width, picture.height].every(Number.isFinite) &&
    Math.min(width, height) > 0 &&
    Math.min(x, y) >= 0 &&
    x + width <= picture.width + SLACK &&
    y + height <= picture.height + SLACK
  )
}

/** Rounds the selection to whole pixels. Otherwise the picture is resampled, which blurs the text in a screenshot. */
function onWholePixels(selection: CropSelection, picture: Size): CropSelection {
  const width = Math.max(1, Math.round(selection.width))
  const height = Math.max(1, Math.round(selection.height))
  return {
    x: Math.min(Math.round(selection.x), picture.width - width),
    y: Math.min(Math.round(selection.y), picture.height - height),
    width,
    height,
  }
}

/** Sizes the canvas and draws the selected region on it. Returns false if the canvas can't be drawn on. */
export function drawSelection(
  canvas: HTMLCanvasElement,
  image: HTMLImageElement,
  { x, y, width, height }: CropSelection,
  scale: number,
): boolean {
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const context = canvas.getContext('2d')
  if (!context) return false
  context.imageSmoothingQuality = 'high'
  context.drawImage(image, x, y, width, height, 0, 0, canvas.width, canvas.height)
  return true
}

const croppedFileName = (name: string, extension: string): string =>
  `${name.replace(/\.[^.]*$/, '') || 'image'}-cropped.${extension}`

/** Returns the selection as a JPEG if the source is one, else as a still PNG with transparency. Never enlarges. */
export async function exportCroppedImage(
  image: HTMLImageElement,
  selection: CropSelection,
  source: File,
  maxBytes: number,
): Promise<File> {
  const picture = { width: image.naturalWidth, height: image.naturalHeight }
  if (!liesInside(selection, picture)) throw new Error('裁剪区域无效，请重新选择')
  const canvas = document.createElement('canvas')
  const scale = Math.min(1, MAX_SIDE / Math.max(selection.width, selection.height))
  const region = scale === 1 ? onWholePixels(selection, picture) : selection
  if (!drawSelection(canvas, image, region, scale)) throw new Error('无法处理图片，请重新选择')

  const [type, extension] = source.type === 'image/jpeg' ? ['image/jpeg', 'jpg'] : ['image/png', 'png']
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, QUALITY))
  if (!blob) throw new Error('图片编码失败，请重新选择')
  if (blob.size > maxBytes) throw new Error('裁剪后的图片仍然过大，请缩小选区后重试')
  return new File([blob], croppedFileName(source.name, extension), { type })
}
