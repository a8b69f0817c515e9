/** The drawing rules of the layer that marks every capture of the screen with the account and the day. */
export const watermarkStyle = {
  fontSize: 52,
  /** Size of the date below the id, relative to it. */
  dateScale: 0.8,
  fontWeight: 700,
  strokeWidth: 2,
  fontFamily: 'system-ui, -apple-system, "Segoe UI", "PingFang SC", "Microsoft YaHei", sans-serif',
  angleDeg: -24,
  lineGap: 4,
  gapX: 96,
  gapY: 40,
  /** Opacity of the ink, out of 255. People can't see it, but software can find it. */
  alpha8: { light: 1, dark: 1 },
} as const

const twoDigits = (value: number) => String(value).padStart(2, '0')

/** The local day as YYMMDD. */
export const watermarkDate = (date: Date): string =>
  [date.getFullYear() % 100, date.getMonth() + 1, date.getDate()].map(twoDigits).join('')

/** Returns at least a second. If the clock runs slow, shorter timers would end again and again just before midnight. */
export function msUntilMidnight(now: Date): number {
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1)
  return Math.max(1000, midnight.getTime() - now.getTime())
}

const bit = (value: number, index: number) => (value >> index) & 1

/** Ordered-dither thresholds, 0 to 63: the bits of x and y interleaved, the lowest ones first. */
export const bayerMatrix8 = Array.from({ length: 8 }, (_row, y) =>
  Array.from({ length: 8 }, (_column, x) =>
    [0, 1, 2].reduce((sum, e) => {
      const position = 2 * (2 - e)
      return sum | ((bit(x, e) ^ bit(y, e)) << (position + 1)) | (bit(y, e) << position)
    }, 0),
  ),
)

/** Returns whether a pixel is on. `coverage`, from 0 to 255, is the share of pixels that are on. */
export function ditherAlpha(coverage: number, x: number, y: number): boolean {
  return coverage / 255 > (bayerMatrix8[y % 8]![x % 8]! + 0.5) / 64
}

const snap = (length: number) => Math.max(8, Math.ceil(length / 8) * 8)
/** Returns an odd number of pixels, because the dither patterns of neighbouring tiles must not line up. */
const odd = (pixels: number) => Math.max(1, Math.floor(pixels / 2) * 2 + 1)

/** The two text blocks of a tile and their copies around it. Text cut off at one edge goes on at the other edge. */
export const watermarkStamps = [0.25, 0.75].flatMap((place) =>
  [-1, 0, 1].flatMap((column) => [-1, 0, 1].map((row) => ({ x: place + column, y: place + row }))),
)

/**
 * Returns the size of a tile with two rotated text blocks, one shifted against the other. `width` and `height` are in
 * CSS pixels. `scaleX` and `scaleY` fit the drawing to whole device pixels.
 */
export function watermarkTileSize(blockWidth: number, blockHeight: number, devicePixelRatio: number) {
  const angle = Math.abs(watermarkStyle.angleDeg) * (Math.PI / 180)
  const across = blockWidth * Math.cos(angle) + blockHeight * Math.sin(angle)
  const down = blockWidth * Math.sin(angle) + blockHeight * Math.cos(angle)
  const drawnWidth = snap(across + watermarkStyle.gapX)
  const drawnHeight = snap((down * 0.62 + watermarkStyle.gapY) * 2)

  const ratio = Number.isFinite(devicePixelRatio) && devicePixelRatio > 0 ? devicePixelRatio : 1
  const pixelWidth = odd(drawnWidth * ratio)
  const pixelHeight = odd(drawnHeight * ratio)
  return {
    pixelWidth,
    pixelHeight,
    width: pixelWidth / ratio,
    height: pixelHeight / ratio,
    scaleX: pixelWidth / drawnWidth,
    scaleY: pixelHeight / drawnHeight,
  }
}
