import { ditherAlpha, watermarkDate, watermarkStamps, watermarkStyle, watermarkTileSize } from './watermark'

interface WatermarkTile {
  canvas: OffscreenCanvas
  /** In CSS pixels. */
  width: number
  height: number
}

const { fontSize, fontWeight, fontFamily, strokeWidth, lineGap, alpha8 } = watermarkStyle
const dateSize = Math.round(fontSize * watermarkStyle.dateScale)
const blockHeight = fontSize + lineGap + dateSize + strokeWidth
const angle = watermarkStyle.angleDeg * (Math.PI / 180)
const fontOf = (size: number) => `${fontWeight} ${size}px ${fontFamily}`

/** Draws one tile of the watermark. Returns null if the page can't draw. */
export function renderWatermarkTile(
  passportId: string,
  today: Date,
  theme: 'light' | 'dark',
  pixelRatio: number,
): WatermarkTile | null {
  const canvas = new OffscreenCanvas(1, 1)
  const pen = canvas.getContext('2d', { willReadFrequently: true })
  if (!pen) return null
  const lines = [
    { text: passportId, font: fontOf(fontSize), y: (fontSize - blockHeight) / 2 },
    { text: watermarkDate(today), font: fontOf(dateSize), y: (blockHeight - dateSize) / 2 },
  ]
  const widths = lines.map(({ text, font }) => {
    pen.font = font
    return pen.measureText(text).width
  })
  const { pixelWidth, pixelHeight, scaleX, scaleY, width, height } = watermarkTileSize(
    Math.max(...widths) + strokeWidth,
    blockHeight,
    pixelRatio,
  )

  // Setting the size resets the pen, so its other settings come after this.
  canvas.width = pixelWidth
  canvas.height = pixelHeight
  Object.assign(pen, {
    lineWidth: strokeWidth,
    lineJoin: 'round',
    textAlign: 'center',
    textBaseline: 'middle',
  })
  for (const { x, y } of watermarkStamps) {
    pen.setTransform(scaleX, 0, 0, scaleY, x * pixelWidth, y * pixelHeight)
    pen.rotate(angle)
    for (const line of lines) {
      pen.font = line.font
      pen.fillText(line.text, 0, line.y)
      pen.strokeText(line.text, 0, line.y)
    }
  }

  const image = pen.getImageData(0, 0, pixelWidth, pixelHeight)
  thin(image, theme)
  pen.putImageData(image, 0, 0)
  return { canvas, width, height }
}

/** Turns the drawing into single pixels that are so transparent that nobody sees them. */
function thin({ data, width, height }: ImageData, theme: 'light' | 'dark') {
  const colour = theme === 'dark' ? 255 : 0
  for (let y = 0, at = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, at += 4) {
      const on = ditherAlpha(data[at + 3]!, x, y)
      data[at] = data[at + 1] = data[at + 2] = colour
      data[at + 3] = on ? alpha8[theme] : 0
    }
  }
}
