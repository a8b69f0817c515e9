/**
 * Turns colour values from documents into a uniform "#rrggbb" string. Names, short and long hex,
 * `rgb()` and `rgba()` are accepted; input of other kinds gives undefined, so a caller can put the
 * result into a style without a further check.
 */
const named: Record<string, string> = {
  black: '#000000',
  white: '#ffffff',
  red: '#ff0000',
  green: '#008000',
  blue: '#0000ff',
  yellow: '#ffff00',
  gray: '#808080',
  grey: '#808080',
  orange: '#ffa500',
  purple: '#800080',
}

const channels = String.raw`\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})\s*`
const rgb = new RegExp(`^rgb\\(${channels}\\)$`)
const rgba = new RegExp(String.raw`^rgba\(${channels},\s*(\d+(?:\.\d+)?|\.\d+)(%?)\s*\)$`)

/** Returns a colour as "#rrggbb", or undefined if the value is no colour or is fully transparent. */
export function normalizeColor(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const text = value.trim().toLowerCase()
  if (/^#[\da-f]{6}$/.test(text)) return text
  // Doubles each digit, so "#abc" becomes "#aabbcc".
  if (/^#[\da-f]{3}$/.test(text)) return text.replace(/[\da-f]/g, '$&$&')
  if (Object.hasOwn(named, text)) return named[text]

  const match = rgb.exec(text) ?? rgba.exec(text)
  if (!match) return undefined
  const [, red, green, blue, alpha = '1', percent] = match
  // Opacity only decides whether there is a colour; the result drops it. "50%" gives 0.5, and the
  // colour comes out opaque.
  const opacity = Number(alpha) / (percent ? 100 : 1)
  const parts = [red, green, blue].map(Number)
  if (parts.some((part) => part > 255) || opacity <= 0 || opacity > 1) return undefined
  return `#${parts.map((part) => part.toString(16).padStart(2, '0')).join('')}`
}
