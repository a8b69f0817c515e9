import { expect, test, vi } from 'vitest'
import { exportCroppedImage } from './export-image'

const image = { naturalWidth: 400, naturalHeight: 300 } as HTMLImageElement
const whole = { x: 0, y: 0, width: 400, height: 300 }

function run({ selection = whole, name = 'a.png', drawable = true, encoded = true }) {
  const drawImage = vi.fn()
  const canvas = HTMLCanvasElement.prototype
  vi.spyOn(canvas, 'getContext').mockReturnValue((drawable ? { drawImage } : null) as never)
  vi.spyOn(canvas, 'toBlob').mockImplementation((done) => done(encoded ? new Blob(['png']) : null))
  const file = exportCroppedImage(image, selection, new File([], name, { type: 'image/png' }), 100)
  return { file, drawImage }
}

test.each([
  ['.png', 'image-cropped.png'],
  ['photo.tar.gz', 'photo.tar-cropped.png'],
])('%s becomes %s', async (name, expected) => {
  expect((await run({ name }).file).name).toBe(expected)
})

test('pixels are copied one to one, and none from beyond the edge', async () => {
  const { file, drawImage } = run({ selection: { x: 299.5, y: 10.4, width: 100.5, height: 50.2 } })
  await file
  expect(drawImage).toHaveBeenCalledWith(image, 299, 10, 101, 50, 0, 0, 101, 50)
})

test.each([
  [{ selection: { ...whole, x: 1 } }, '裁剪区域无效，请重新选择'],
  [{ selection: { ...whole, height: NaN } }, '裁剪区域无效，请重新选择'],
  [{ drawable: false }, '无法处理图片，请重新选择'],
  [{ encoded: false }, '图片编码失败，请重新选择'],
])('%j fails', async (trouble, message) => {
  await expect(run(trouble).file).rejects.toThrow(message)
})
