import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { chromium } from 'playwright-core'
import { findBrowser } from './browser.mjs'
import { root } from './root'

/**
 * Makes the preset avatars' WebP files from their drawings in build/avatars.
 * Run it after a change of a drawing: `npx tsx scripts/avatars.ts`.
 */

const drawings = path.join(root, 'build/avatars')
const pictures = path.join(root, 'packages/api/avatars')

/** Runs in the page, so it can't use anything from outside this function. */
async function toWebp(svg: string) {
  // The largest avatar is 96 px wide, and a screen of double density shows twice as many pixels.
  const side = 192
  const image = new Image()
  image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
  await image.decode()
  const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side })
  canvas.getContext('2d', { alpha: false })!.drawImage(image, 0, 0, side, side)
  return canvas.toDataURL('image/webp', 0.95).split(',')[1]!
}

const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
try {
  const page = await browser.newPage()
  for (const file of readdirSync(drawings).filter((name) => name.endsWith('.svg'))) {
    const webp = await page.evaluate(toWebp, readFileSync(path.join(drawings, file), 'utf8'))
    writeFileSync(path.join(pictures, `${path.basename(file, '.svg')}.webp`), webp, 'base64')
  }
} finally {
  await browser.close()
}
