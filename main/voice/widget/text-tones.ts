import type { Rectangle, Size } from 'electron'
import type { VoiceWidgetState } from '../../../bridge'
import { FIRST_ROW_TOP, ROW_PITCH } from './layout'

export type TextTones = VoiceWidgetState['textTones']
type TextTone = TextTones[string]

/** The lines of a row that are measured, in px. They lie above and below the text, which must not be measured. */
const LINES = [3, 29]
const POINTS = 24

const linear = (channel: number) => {
  const share = channel / 255
  return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
}

/** A small picture of a display: blue, green, red and alpha for each pixel. */
export interface Backdrop extends Size {
  pixels: Uint8Array
  display: Rectangle
}

/** Returns the median brightness behind a row's text, from 0 to 1. Null if the picture doesn't show this place. */
export function rowBackdropLuminance(
  { pixels, width, height, display }: Backdrop,
  window: Rectangle,
  row: number,
  isEmptyRow: boolean,
): number | null {
  if (Math.min(width, height, display.width, display.height) <= 0) return null
  if (pixels.length !== width * height * 4) return null
  const start = isEmptyRow ? 15 : 48
  const end = window.width - 24
  if (end <= start) return null

  const samples: number[] = []
  for (const offset of LINES) {
    const y = FIRST_ROW_TOP + ROW_PITCH * row + offset
    const line = Math.floor(((window.y + y - display.y) / display.height) * height)
    if (y > window.height || line < 0 || line >= height) continue
    for (let point = 0; point < POINTS; point++) {
      const x = start + ((point + 0.5) / POINTS) * (end - start)
      const column = Math.floor(((window.x + x - display.x) / display.width) * width)
      if (column < 0 || column >= width) continue
      const at = (line * width + column) * 4
      const [blue = 0, green = 0, red = 0, alpha = 0] = pixels.subarray(at, at + 4)
      if (alpha >= 250) samples.push(0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue))
    }
  }
  if (!samples.length) return null
  samples.sort((a, b) => a - b)
  const middle = (samples.length - 1) / 2
  return (samples[Math.floor(middle)]! + samples[Math.ceil(middle)]!) / 2
}

/** Returns the tone for a brightness. The previous tone has an advantage, or the text would flicker over grey. */
export function textToneFor(luminance: number, previous?: TextTone): TextTone {
  if (previous === 'light') return luminance > 0.23 ? 'dark' : 'light'
  if (previous === 'dark') return luminance < 0.16 ? 'light' : 'dark'
  return luminance > 0.19 ? 'dark' : 'light'
}
