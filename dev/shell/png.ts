import { crc32, deflateSync, inflateSync } from 'node:zlib'

export interface Bitmap {
  width: number
  height: number
  /** Four bytes for each pixel: red, green, blue, alpha. */
  pixels: Buffer
}

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
/** Samples for each pixel by colour type: grey, RGB, palette, grey with alpha, RGBA. */
const samples: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }

export function encodePng({ width, height, pixels }: Bitmap): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 6], 8)
  const lines = Buffer.alloc(height * (width * 4 + 1))
  for (let y = 0; y < height; y++)
    pixels.copy(lines, y * (width * 4 + 1) + 1, y * width * 4, (y + 1) * width * 4)
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', deflateSync(lines)), chunk('IEND')])
}

function chunk(type: string, data = Buffer.alloc(0)) {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length, 0)
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}

/** Decodes PNG files as browsers and icon tools write them: 8 bits per sample, not interlaced. Else returns null. */
export function decodePng(file: Buffer): Bitmap | null {
  if (!file.subarray(0, 8).equals(signature)) return null
  const chunks = new Map<string, Buffer[]>()
  for (let at = 8; at + 12 <= file.length;) {
    const length = file.readUInt32BE(at)
    const type = file.toString('latin1', at + 4, at + 8)
    chunks.set(type, [...(chunks.get(type) ?? []), file.subarray(at + 8, at + 8 + length)])
    at += length + 12
  }
  const header = chunks.get('IHDR')?.[0]
  if (!header || header.length < 13 || header[8] !== 8 || header[12] !== 0) return null
  const [width, height, colorType] = [header.readUInt32BE(0), header.readUInt32BE(4), header[9]!]
  const size = samples[colorType]
  if (!size || width * height === 0) return null
  try {
    const lines = inflateSync(Buffer.concat(chunks.get('IDAT') ?? []))
    if (lines.length !== height * (width * size + 1)) return null
    const raw = unfilter(lines, width * size, size)
    const palette = chunks.get('PLTE')?.[0]
    const alphas = colorType === 3 ? chunks.get('tRNS')?.[0] : undefined
    return { width, height, pixels: toRgba(raw, colorType, size, palette, alphas) }
  } catch {
    return null
  }
}

function unfilter(lines: Buffer, stride: number, size: number) {
  const raw = Buffer.alloc((lines.length / (stride + 1)) * stride)
  for (let from = 0, to = 0; from < lines.length; from += stride + 1, to += stride) {
    const filter = lines[from]!
    if (filter > 4) throw new Error('unknown filter')
    for (let x = 0; x < stride; x++) {
      const left = x >= size ? raw[to + x - size]! : 0
      const up = to > 0 ? raw[to + x - stride]! : 0
      const corner = x >= size && to > 0 ? raw[to + x - stride - size]! : 0
      raw[to + x] = lines[from + 1 + x]! + predict(filter, left, up, corner)
    }
  }
  return raw
}

function predict(filter: number, left: number, up: number, corner: number) {
  if (filter === 0) return 0
  if (filter === 1) return left
  if (filter === 2) return up
  if (filter === 3) return (left + up) >> 1
  const [toLeft, toUp, toCorner] = [
    Math.abs(up - corner),
    Math.abs(left - corner),
    Math.abs(left + up - 2 * corner),
  ]
  return toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner
}

function toRgba(raw: Buffer, colorType: number, size: number, palette?: Buffer, alphas?: Buffer) {
  if (colorType === 6) return raw
  const pixels = Buffer.alloc((raw.length / size) * 4)
  for (let from = 0, to = 0; from < raw.length; from += size, to += 4) {
    const value = raw[from]!
    if (colorType === 3) {
      pixels.set(palette!.subarray(value * 3, value * 3 + 3), to)
      pixels[to + 3] = alphas?.[value] ?? 255
    } else {
      const isGrey = size < 3
      pixels.set(isGrey ? [value, value, value] : raw.subarray(from, from + 3), to)
      pixels[to + 3] = size % 2 === 0 ? raw[from + size - 1]! : 255
    }
  }
  return pixels
}
