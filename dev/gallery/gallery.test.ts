/*
 * Checks the controls in a real browser: how they look in both themes and how they react to
 * keyboard, mouse and time. The page is loaded once and then shared, so each test starts with the
 * focus, window size and choices that earlier ones left, and has to close what it opens. Time is
 * simulated: a test pauses the page's clock at an hour from later(), moves it by hand or lets it
 * go on, and the hook after each test makes it run again.
 */
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { findFlaws } from './flaws'
import { startGallery, type Gallery } from './gallery.fixture'

vi.setConfig({ testTimeout: 60_000, expect: { poll: { timeout: 20_000 } } })

let gallery: Gallery
let page: Page

const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
const dialogs = () => page.locator('dialog:open').count()
/** How often `later` was called. Each call returns a later time, because the page's clock can't be set back. */
let hours = 0
/**
 * Tests take far less than an hour, so the next full step is still ahead of the page's clock: one
 * hour from now at the first call, two at the second.
 */
const later = () => Date.now() + ++hours * 3_600_000

beforeAll(async () => {
  gallery = await startGallery('kit')
  page = gallery.page
  // Tests can stop this clock, so that notices don't disappear while they are checked.
  await page.clock.install()
  // The clock is already installed here, so timers that the page sets while loading obey it too.
  await page.goto(gallery.address)
  await page.waitForSelector('.gallery')
}, 120_000)

afterEach(() => page.clock.resume())

afterAll(() => gallery.stop())

test.each([
  ['light', 380],
  ['dark', 380],
  ['light', 1000],
  ['dark', 1000],
])('in the %s theme at %i px every text can be read and nothing scrolls sideways', async (theme, width) => {
  await page.evaluate(`document.documentElement.dataset.theme = '${theme}'`)
  await page.setViewportSize({ width, height: 800 })
  expect(await findFlaws(page)).toEqual([])
})

test('Tab reaches every control, and each shows that it has the focus', async () => {
  const controls = page.locator(
    '.gallery :is(a, button, input, textarea, summary):not(:disabled, [aria-selected=false])',
  )
  const missed = []
  // A group of tabs is one stop for Tab, so the selector leaves out the unselected ones. One press
  // belongs to one control in document order, so an additional stop would shift the comparisons
  // after it.
  for (const control of await controls.all()) {
    await page.keyboard.press('Tab')
    missed.push(
      await control.evaluate((element) => {
        const field = element.matches('input, textarea') && element.closest('.app-input')
        const marked = field ? getComputedStyle(field).boxShadow : getComputedStyle(element).outlineStyle
        return element === document.activeElement && marked !== 'none' ? [] : element.outerHTML
      }),
    )
  }
  // There is one entry for each control, empty if it passed, so the length proves that the
  // selector still finds them.
  expect(missed.length).toBeGreaterThan(60)
  expect(missed.flat()).toEqual([])
})

test('switches, boxes, tabs, selects and notices are used by keyboard', async () => {
  const relay = page.getByRole('switch', { name: '延迟优先' })
  const agreed = page.getByRole('checkbox', { name: '我已阅读' })
  for (const box of [relay, agreed]) {
    await box.press('Space')
    expect(await box.isChecked()).toBe(false)
  }

  const tabs = page.getByRole('tablist', { name: '紧凑' })
  await tabs.getByRole('tab', { selected: true }).press('ArrowLeft')
  expect(await tabs.getByRole('tab', { selected: true }).textContent()).toBe('申请')

  const select = page.getByRole('combobox', { name: '与外框对齐' })
  await select.press('Enter')
  for (const option of ['英灵神殿', '泰拉瑞亚', '异星工厂']) {
    await page.locator('[role=option]:focus', { hasText: option }).waitFor()
    await page.keyboard.press('ArrowDown')
  }
  // The entry between 异星工厂 and this one is disabled, so the arrow key skips it.
  await page.locator('[role=option]:focus', { hasText: '示例游戏 1' }).waitFor()
  await page.keyboard.press('Enter')
  await select.and(page.locator(':focus', { hasText: '示例游戏 1' })).waitFor()

  await page.clock.pauseAt(later())
  await page.getByRole('button', { name: '带操作' }).press('Enter')
  // The notice's button has to be the next stop after the one that opened it. The clock stands, so
  // the notice can't expire before the keys arrive.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('status').getByText('已恢复', { exact: true }).waitFor()
  await page.clock.fastForward(4000)
})

test('a toast that was replaced under the pointer goes once the pointer has left', async () => {
  await page.clock.pauseAt(later())
  await press('带操作')
  await page.locator('.notice-toast.info:not(.notice-toast-leave-active)').hover()
  // Pressing by keyboard leaves the pointer where it is, so the new toast appears under it.
  await page.getByRole('button', { name: '成功' }).press('Enter')
  await page.clock.runFor(10_000)
  expect(await page.locator('.notice-toast.success').isVisible()).toBe(true)
  await page.mouse.move(5, 5)
  await page.clock.resume()
  await page.locator('.notice-toast.success').waitFor({ state: 'detached' })
})

test('a text has a hover title for as long as it is cut off, also by a font that comes late', async () => {
  const text = page.locator('.cut')
  const title = () => text.getAttribute('title')
  await expect.poll(title).toBe(await text.textContent())
  await text.evaluate((element) => (element.style.width = '600px'))
  await expect.poll(title).toBeNull()

  // The width stays at 600 px while the text in it grows, as with a late font. No change of the
  // element's width announces this, only the event.
  await text.evaluate((element) => {
    element.style.letterSpacing = '2em'
    document.fonts.dispatchEvent(new Event('loadingdone'))
  })
  expect(await title()).toBe(await text.textContent())
})

test('Escape closes a menu, then its dialog, and the focus goes back to the opener', async () => {
  await press('表单对话框')
  const focused = () =>
    page.evaluate(
      () => document.activeElement?.getAttribute('placeholder') ?? document.activeElement?.textContent,
    )
  await expect.poll(focused).toBe('给房间起个名字')
  await page.getByRole('combobox', { name: '比赛场次' }).click()
  await page.locator('dialog .app-select-menu').waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.app-select-menu').waitFor({ state: 'detached' })
  expect(await dialogs()).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(dialogs).toBe(0)
  await expect.poll(focused).toBe('表单对话框')
})

test('a running confirmation stays; a failed one can be left by keyboard', async () => {
  await press('确认对话框')
  await page.clock.pauseAt(later())
  await press('解散')
  await page.keyboard.press('Escape')
  // Chromium may close a dialog at a second Escape even if the page has prevented the first, so
  // both are tried.
  await page.keyboard.press('Escape')
  expect(await dialogs()).toBe(1)
  await page.clock.resume()
  await page.locator('dialog [role=alert]').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(dialogs).toBe(0)
})

test('only a press that begins and ends beside the dialog dismisses it', async () => {
  await press('长内容')
  // The window is 1000 px wide since the last theme test, so 500 is on the dialog and 20 beside
  // it. If press and release hit different elements, the browser sends the click to their common
  // ancestor, so the click alone doesn't tell where the press began.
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
  await page.clock.pauseAt(later())
  await press('退后片刻')
  await expect.poll(dialogs).toBe(0)
  // Playwright clicks only what the pointer can reach, so this proves that the page is usable
  // while the dialog is away.
  await press('悬停提示')
  await page.clock.fastForward(1000)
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
  async function gap() {
    const [above, below] = [(await tip.boundingBox())!, (await button.boundingBox())!]
    return below.y - (above.y + above.height)
  }
  await expect.poll(gap).toBeCloseTo(6, 0)
  await page.mouse.wheel(0, 50)
  await tip.waitFor({ state: 'detached' })
})

test('the cursor of the guided tours, which only clicks, opens a select and picks', async () => {
  const select = page
    .locator('.app-field', { hasText: '人数上限' })
    .locator('xpath=preceding-sibling::*[1]')
    .getByRole('combobox', { includeHidden: true })
  // Sends a bare click without pointer events or a change of focus, so the select can't rely on
  // these.
  const click = (target: typeof select) =>
    target.evaluate((element) =>
      element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true })),
    )
  await click(select)
  await page.getByRole('listbox').waitFor()
  await click(select)
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  await click(select)
  // This entry must neither be picked nor close the list, or the next click would find no option.
  await click(page.getByRole('option', { name: '即将开放' }))
  await click(page.getByRole('option', { name: '泰拉瑞亚' }))
  await page.locator('.app-select-menu').waitFor({ state: 'detached' })
  expect(await select.textContent()).toBe('泰拉瑞亚')
})
