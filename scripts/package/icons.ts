import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { chromium } from 'playwright-core'
import { decodePng, encodePng } from '../../dev/shell/png'
import { findBrowser } from '../browser.mjs'
import { root } from '../root'

/**
 * Makes the client's icon in every format from its drawing, build/icon.svg.
 * Run it after a change of the drawing: `npx tsx scripts/package/icons.ts`.
 */

const file = (name: string) => path.join(root, 'build', name)
const drawing = readFileSync(file('icon.svg'), 'utf8')
/** The transparent border is for the Dock. On Windows it would make the icon look smaller than others. */
const withoutBorder = drawing.replace('viewBox="0 0 512 512"', 'viewBox="50 50 412 412"')

/** The sizes in px, by their names in an `.icns` file. */
const MAC_SIZES = { ic11: 32, ic12: 64, ic07: 128, ic08: 256, ic09: 512, ic10: 1024 }
const WINDOWS_SIZES = [16, 20, 24, 32, 40, 48, 64, 256]

interface Picture {
  side: number
  png: Buffer
  pixels: Buffer
}

/** Runs in the page, so it can't use anything from outside this function. */
async function paint([svg, side]: [string, number]) {
  const image = new Image()
  image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
  await image.decode()
  const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side })
  canvas.getContext('2d')!.drawImage(image, 0, 0, side, side)
  return canvas.toDataURL('image/png').split(',')[1]!
}

function icns(pictures: Record<string, Picture>): Buffer {
  const chunk = (name: string, content: Buffer) => {
    const head = Buffer.from(`${name}\0\0\0\0`, 'latin1')
    head.writeUInt32BE(head.length + content.length, 4)
    return Buffer.concat([head, content])
  }
  return chunk('icns', Buffer.concat(Object.entries(pictures).map(([name, { png }]) => chunk(name, png))))
}

/** Returns a bitmap as in `.ico` files: lowest row first, blue first, then an empty mask, which alpha replaces. */
function bitmap({ side, pixels }: Picture): Buffer {
  const head = Buffer.alloc(40)
  head.writeUInt32LE(head.length, 0)
  head.writeInt32LE(side, 4)
  head.writeInt32LE(side * 2, 8)
  head.writeUInt16LE(1, 12)
  head.writeUInt16LE(32, 14)
  const rows = Array.from({ length: side }, (_, row) => pixels.subarray(row * side * 4, (row + 1) * side * 4))
  const body = Buffer.concat(rows.toReversed())
  for (let at = 0; at < body.length; at += 4) body.subarray(at, at + 3).reverse()
  return Buffer.concat([head, body, Buffer.alloc(Math.ceil(side / 32) * 4 * side)])
}

function ico(pictures: Picture[]): Buffer {
  // Some parts of Windows can read small pictures only as bitmaps.
  const contents = pictures.map((picture) => (picture.side < 256 ? bitmap(picture) : picture.png))
  const head = Buffer.alloc(6 + 16 * pictures.length)
  head.writeUInt16LE(1, 2)
  head.writeUInt16LE(pictures.length, 4)
  let offset = head.length
  for (const [index, { side }] of pictures.entries()) {
    const at = 6 + 16 * index
    // Width and height have one byte each. 0 means 256.
    head.writeUInt8(side % 256, at)
    head.writeUInt8(side % 256, at + 1)
    head.writeUInt16LE(1, at + 4)
    head.writeUInt16LE(32, at + 6)
    head.writeUInt32LE(contents[index]!.length, at + 8)
    head.writeUInt32LE(offset, at + 12)
    offset += contents[index]!.length
  }
  return Buffer.concat([head, ...contents])
}

const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
try {
  const page = await browser.newPage()
  const draw = async (svg: string, side: number): Promise<Picture> => {
    const painted = decodePng(
      Buffer.from(await page.evaluate(paint, [svg, side] as [string, number]), 'base64'),
    )!
    // The picture is encoded again, because the browser compresses it badly.
    return { side, png: encodePng(painted), pixels: painted.pixels }
  }
  const mac: Record<string, Picture> = {}
  for (const [name, side] of Object.entries(MAC_SIZES)) mac[name] = await draw(drawing, side)
  const windows: Picture[] = []
  for (const side of WINDOWS_SIZES) windows.push(await draw(withoutBorder, side))
  writeFileSync(file('icon.png'), mac.ic09!.png)
  writeFileSync(file('icon.icns'), icns(mac))
  writeFileSync(file('icon.ico'), ico(windows))
} finally {
  await browser.close()
}
