import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import type { AxeResults } from 'axe-core'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createServer, type ViteDevServer } from 'vite'
import { findBrowser } from '../../scripts/browser.mjs'

vi.setConfig({ testTimeout: 20_000 })

const kit = path.join(import.meta.dirname, '../../renderer/ui/theme.ts')

let server: ViteDevServer
let browser: Browser
let page: Page

const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
const dialogs = () => page.locator('dialog:open').count()

beforeAll(async () => {
  server = await createServer({
    configFile: path.join(import.meta.dirname, 'vite.config.ts'),
    server: { port: 0 },
  })
  await server.listen()
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  page = await browser.newPage({ viewport: { width: 1000, height: 800 }, reducedMotion: 'reduce' })
  await page.goto(`${server.resolvedUrls!.local[0]}kit.html`)
  await page.waitForSelector('.gallery')
}, 60_000)

afterAll(async () => {
  await browser.close()
  await server.close()
})

test('in both themes every text can be read, and nothing is serious for assistive technology', async () => {
  await page.evaluate(readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8'))
  for (const theme of ['light', 'dark']) {
    // The whole page changes at once: nothing is still on its way when the check begins.
    await page.evaluate(`import('/@fs${kit}').then(({ applyTheme }) => applyTheme('${theme}'))`)
    const { violations } = await page.evaluate<AxeResults>('axe.run()')
    const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')
    expect(serious.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${theme} ${id}: ${html}`))).toEqual([])
  }
})

test('nothing scrolls sideways in the narrowest window', async () => {
  await page.setViewportSize({ width: 380, height: 800 })
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(380)
  await page.setViewportSize({ width: 1000, height: 800 })
})

test('Escape closes a menu, then its dialog, and the focus goes back to the opener', async () => {
  await press('表单对话框')
  const focused = () =>
    page.evaluate(
      () => document.activeElement?.getAttribute('placeholder') ?? document.activeElement?.textContent,
    )
  expect(await focused()).toBe('给房间起个名字')
  await page.getByRole('combobox', { name: '比赛场次' }).click()
  await page.locator('dialog .app-select-menu').waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.app-select-menu').waitFor({ state: 'detached' })
  expect(await dialogs()).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(dialogs).toBe(0)
  expect(await focused()).toBe('表单对话框')
})

test('a running confirmation stays; a failed one can be left by keyboard', async () => {
  await press('确认对话框')
  await press('解散')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  expect(await dialogs()).toBe(1)
  await page.locator('dialog [role=alert]').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(dialogs).toBe(0)
})

test('only a press that begins and ends beside the dialog dismisses it', async () => {
  await press('长内容')
  const drag = async (fromX: number, toX: number) => {
    await page.mouse.move(fromX, 400)
    await page.mouse.down()
    await page.mouse.move(toX, 400)
    await page.mouse.up()
  }
  await drag(500, 20)
  await drag(20, 500)
  expect(await dialogs()).toBe(1)
  await drag(20, 30)
  await expect.poll(dialogs).toBe(0)
})

test('a modal dialog steps back with its part of the page and returns', async () => {
  await press('不可轻易关闭')
  await press('退后片刻')
  await expect.poll(dialogs).toBe(0)
  await press('悬停提示')
  await expect.poll(dialogs).toBe(1)
  await page.keyboard.press('Escape')
  expect(await dialogs()).toBe(1)
  await page.locator('dialog').getByRole('button', { name: '关闭' }).click()
  await expect.poll(dialogs).toBe(0)
})

test('a tooltip stands above its element, also above one that is disabled', async () => {
  const button = page.getByRole('button', { name: '不可用也有提示' })
  await button.hover({ force: true })
  const tip = page.getByRole('tooltip')
  await tip.waitFor()
  const [above, below] = [(await tip.boundingBox())!, (await button.boundingBox())!]
  expect(below.y - (above.y + above.height)).toBeCloseTo(6, 0)
  await page.mouse.wheel(0, 50)
  await tip.waitFor({ state: 'detached' })
})

test('the cursor of the guided tours, which only clicks, opens a select and picks', async () => {
  const select = page
    .locator('.app-field', { hasText: '人数上限' })
    .locator('xpath=preceding-sibling::*[1]')
    .getByRole('combobox')
  const click = (target: typeof select) =>
    target.evaluate((element) =>
      element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true })),
    )
  await click(select)
  await click(page.getByRole('option', { name: '即将开放' }))
  await click(page.getByRole('option', { name: '泰拉瑞亚' }))
  await page.locator('.app-select-menu').waitFor({ state: 'detached' })
  expect(await select.textContent()).toBe('泰拉瑞亚')
})
