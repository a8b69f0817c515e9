function linear(channel: number): number {
  const share = channel / 255
  return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
}

const luminance = ([red, green, blue]: number[]) =>
  0.2126 * linear(red!) + 0.7152 * linear(green!) + 0.0722 * linear(blue!)

const contrastWithWhite = (channels: number[]) => 1.05 / (luminance(channels) + 0.05)

const channelsOf = (color: string) =>
  /^#[\da-f]{6}$/i.test(color)
    ? [1, 3, 5].map((start) => parseInt(color.slice(start, start + 2), 16))
    : undefined

/** Returns a medal's colour, darkened until it is readable on white. Undefined if it isn't `#` and six digits. */
export function lightInk(color: string): string | undefined {
  let channels = channelsOf(color)
  if (!channels) return undefined
  while (contrastWithWhite(channels) < 4.5) channels = channels.map((channel) => Math.round(channel * 0.92))
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}
