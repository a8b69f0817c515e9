import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import { decodePng } from '../shell/png'

const axeScript = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** Checks the page in its present state for contrast, layout and accessibility. Returns one line for each flaw. */
export async function findFlaws(page: Page): Promise<string[]> {
  await page.evaluate(settle)
  if (!(await page.evaluate('"axe" in window'))) await page.evaluate(axeScript)
  // Chromium lets the keyboard reach every element that scrolls, so this rule would only report false flaws.
  const rules = { 'scrollable-region-focusable': { enabled: false } }
  const { violations, incomplete } = await page.evaluate<AxeResults>(
    `axe.run(${JSON.stringify({ preload: false, rules })})`,
  )
  const undecided = incomplete.find(({ id }) => id === 'color-contrast')?.nodes ?? []
  return [
    ...violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`)),
    ...(await faintTexts(
      page,
      undecided.map(({ target }) => String(target)),
    )),
    ...(await page.evaluate(sidewaysScrollers)),
  ]
}

/** Runs in the page. Waits until sizes have been measured, fonts are loaded and animations have ended. */
async function settle() {
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame)
  await document.fonts.ready
  const passing = document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations !== Infinity)
  await Promise.allSettled(passing.map(({ finished }) => finished))
}

/** Runs in the page. Finds elements that scroll sideways, except named regions, like wide tables: these may do so. */
function sidewaysScrollers() {
  return [...document.querySelectorAll('*:not([role="region"][aria-label])')]
    .filter((element) => element.scrollWidth > element.clientWidth)
    .filter((element) => !element.parentElement || /auto|scroll/.test(getComputedStyle(element).overflowX))
    .map((element) => `scrolls sideways: ${element.localName}.${element.className}`)
}

/** Runs in the page. Returns the colour of each visible text, and a point on it. */
function locateTexts(selectors: string[]) {
  const pen = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
  return selectors.flatMap((selector) => {
    const element = document.querySelector(selector)
    if (!element) return []
    const { left, top, width, height } = element.getBoundingClientRect()
    const [x, y] = [Math.floor(left + width / 2), Math.floor(top + height / 2)]
    if (!element.contains(document.elementFromPoint(x, y))) return []
    pen.fillStyle = getComputedStyle(element).color
    pen.fillRect(0, 0, 1, 1)
    return { text: element.textContent.trim(), x, y, colour: [...pen.getImageData(0, 0, 1, 1).data] }
  })
}

function luminance(colour: ArrayLike<number>) {
  const linear = (channel: number) =>
    channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  return [0.2126, 0.7152, 0.0722].reduce((sum, weight, at) => sum + weight * linear(colour[at]! / 255), 0)
}

/** Checks texts over glass and gradients, which axe can't. A picture without the texts shows their background. */
async function faintTexts(page: Page, selectors: string[]) {
  const texts = await page.evaluate(locateTexts, selectors)
  if (texts.length === 0) return []
  const fillText = (colour: string) =>
    page.evaluate((fill) => document.body.style.setProperty('-webkit-text-fill-color', fill), colour)
  await fillText('transparent')
  const { width, pixels } = decodePng(await page.screenshot({ scale: 'css' }))!
  await fillText('')
  return texts.flatMap(({ text, x, y, colour }) => {
    const both = [colour, pixels.subarray((y * width + x) * 4)].map((shade) => luminance(shade) + 0.05)
    const contrast = Math.max(...both) / Math.min(...both)
    return contrast < 4.5 ? `contrast ${contrast.toFixed(1)}: ${text}` : []
  })
}
