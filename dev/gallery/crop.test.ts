/*
 * Tests the crop dialog in a real browser: a sample button opens it, the mouse or keyboard changes
 * the selection, and the confirmed picture is decoded and measured. One server and one page serve
 * the whole run, but each test loads the page anew, which also drops an open dialog or a replaced
 * toBlob. Failures of the encoding are provoked in the page itself, by holding a result back and
 * making it too large.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startGallery, type Gallery } from './gallery.fixture'

// The first load of the page happens in a hook, and the fixture allows it 120 seconds, so hooks
// get as long.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 120_000, expect: { poll: { timeout: 20_000 } } })

let gallery: Gallery
let page: Page

const button = (name: string) => page.getByRole('button', { name, exact: true })
const selection = () => page.getByRole('group', { name: '裁剪选区，方向键移动' })
const size = () => page.getByText(/\d 像素/).innerText()

/**
 * Confirms and reads the resulting picture. Drawn at 1 minus its size on a canvas of one pixel, a
 * picture of 400 × 222 starts at -399, -221, so only its last pixel is seen.
 */
async function confirmed() {
  await button('确认裁剪').click()
  return page.getByAltText('裁剪结果', { exact: true }).evaluate(async (image: HTMLImageElement) => {
    await image.decode()
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(image, 1 - image.naturalWidth, 1 - image.naturalHeight)
    return {
      name: image.parentElement!.textContent!.trim(),
      size: [image.naturalWidth, image.naturalHeight],
      lastPixel: [...context.getImageData(0, 0, 1, 1).data],
    }
  })
}

beforeAll(async () => {
  gallery = await startGallery('crop')
  page = gallery.page
})

beforeEach(async () => {
  await page.goto(gallery.address)
})

afterAll(() => gallery.stop())

test('a drag and the arrow keys frame the part that the file holds', async () => {
  await button('自由裁剪').click()
  await button('调整右下角').hover()
  const { x, y } = (await button('调整右下角').boundingBox())!
  await page.mouse.down()
  // In this window the stage is 360 px high, so it shows the 800 px sample at 0.45.
  await page.mouse.move(x + 10 - 360, y + 10 - 270, { steps: 4 })
  await page.mouse.up()
  // A move after the release must not resize any more. At 0.45, the drag by -360 and -270 px takes
  // 800 and 600 px off 1200 × 800, which leaves 400 × 200.
  await page.mouse.move(x, y)
  expect(await size()).toBe('400 × 200 像素')

  await button('调整右下角').press('Shift+ArrowDown')
  expect(await size()).toBe('400 × 222 像素')
  for (let step = 0; step < 15; step++) await selection().press('Shift+ArrowRight')

  // JPEG doesn't keep colours exactly, so the pixel is checked apart from the rest, by a
  // threshold.
  const { lastPixel, ...file } = await confirmed()
  expect(file).toEqual({ name: 'sample-cropped.jpg', size: [400, 222] })
  // This pixel is from the yellow quarter. Without the moves by keyboard it would be from the red one.
  expect(lastPixel[1]).toBeGreaterThan(160)
})

test.each([
  ['超大图', { name: 'sample-cropped.jpg', size: [4096, 2458] }],
  ['透明图', { name: 'sample-cropped.png', size: [600, 600], lastPixel: [0, 0, 0, 0] }],
])('the file made of %s', async (sample, file) => {
  await button(sample).click()
  expect(await confirmed()).toMatchObject(file)
})

test('an adjustable ratio is set, freed in place, and reset', async () => {
  await button('可调比例').click()
  await button('使用 19:10').click()
  await page.getByText('锁定比例').click()
  expect(await page.locator('dialog h2').innerText()).toContain('自由裁剪')
  // 1200 × 10 / 19 is 631.6, so the height is 632, and unlocking the ratio keeps it.
  expect(await size()).toBe('1200 × 632 像素')
  await button('保留整图').click()
  expect(await size()).toBe('1200 × 800 像素')
})

test('an unreadable picture can only be cancelled', async () => {
  await button('损坏的图').click()
  await page.getByText('无法读取图片，请取消后重新选择').waitFor()
  expect(await button('确认裁剪').isDisabled()).toBe(true)
  await page.keyboard.press('Escape')
  await page.locator('dialog').waitFor({ state: 'detached' })
})

/** Holds the next encoding until `finishEncoding()` is called in the page. Its result is then too large. */
const holdEncoding = () =>
  page.evaluate(`{
    const { toBlob } = HTMLCanvasElement.prototype
    HTMLCanvasElement.prototype.toBlob = (done) => {
      HTMLCanvasElement.prototype.toBlob = toBlob
      window.finishEncoding = () => done(new Blob([new Uint8Array(8_388_609)]))
    }
  }`)

test('nothing closes it while it encodes, and a result too large leaves it open for another try', async () => {
  await holdEncoding()
  await button('固定比例').click()
  await button('确认裁剪').click()
  await page.keyboard.press('Escape')
  await page.mouse.click(4, 4)
  expect(await button('取消').isDisabled()).toBe(true)
  await page.evaluate('finishEncoding()')
  await page.getByText('裁剪后的图片仍然过大，请缩小选区后重试').waitFor()
  // The replaced toBlob put the original back when it was called, so this second try really
  // encodes.
  expect((await confirmed()).size).toEqual([800, 800])
})

test('after a failure the keyboard goes on from the confirm button', async () => {
  await holdEncoding()
  await button('固定比例').click()
  await button('确认裁剪').click()
  // The browser takes the focus from a disabled button only in the next frame, so the test waits for that frame.
  await page.evaluate('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))')
  // Had the encoding failed before that frame, the button would still have the focus and the test
  // would prove nothing.
  await page.evaluate('finishEncoding()')
  await page.locator('dialog [role=alert]').waitFor()
  expect(await button('确认裁剪').and(page.locator(':focus')).count()).toBe(1)
})
