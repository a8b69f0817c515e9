/*
 * Builds a PNG from a name and a size: sky above a stepped ground line, stored as RGB rows,
 * compressed and framed in chunks. The seeded generator makes equal arguments give equal pixels.
 */
import { deflateSync } from 'node:zlib'
import { seededRandom } from './seed'

function crc32(bytes: Uint8Array): number {
  let crc = ~0
  for (const byte of bytes) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0)
  }
  // The shift makes the result unsigned; writeUInt32BE throws on a negative number.
  return ~crc >>> 0
}

/**
 * The length counts the data alone, while the checksum also covers the type. Empty data still
 * gives 12 bytes.
 */
function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const frame = Buffer.alloc(8 + body.length)
  frame.writeUInt32BE(data.length, 0)
  body.copy(frame, 4)
  frame.writeUInt32BE(crc32(body), 4 + body.length)
  return frame
}

/** Draws a picture like a screenshot, for chats. It is a PNG, which can be recognised without a file name. */
export function drawPng(name: string, width: number, height: number): Buffer {
  const random = seededRandom(name)
  const sky = [random() * 90, 60 + random() * 100, 140 + random() * 100]
  const ground = [60 + random() * 120, 80 + random() * 90, random() * 90]
  const heights = Array.from({ length: width }, () => 0)
  let level = height * 0.55
  for (let x = 0; x < width; x++) {
    if (x % 16 === 0) level = Math.min(Math.max(level + (random() - 0.5) * 48, height * 0.3), height * 0.8)
    heights[x] = Math.round(level / 8) * 8
  }
  // Each row starts with a filter byte, left at 0 for "no filter". A width of 2 therefore takes 7
  // bytes per row.
  const rows = Buffer.alloc((width * 3 + 1) * height)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const above = y < (heights[x] ?? 0)
      const shade = above ? 0.6 + (0.6 * y) / height : 1.2 - (0.7 * y) / height
      const at = y * (width * 3 + 1) + 1 + x * 3
      for (let part = 0; part < 3; part++) {
        // Without the cap, a value above 255 would wrap around to a dark one.
        rows[at + part] = Math.min(((above ? sky : ground)[part] ?? 0) * shade, 255)
      }
    }
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 2, 0, 0, 0], 8)
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}
