import { expect, test } from 'vitest'
import { cropRatioLabel, initialCropSelection, moveCropSelection, resizeCropSelection } from './geometry'
import { checkCropFile, resolveCropOptions } from './purposes'

const picture = { width: 400, height: 300 }
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })

test.each([
  [undefined, box(0, 0, 400, 300)],
  [1, box(50, 0, 300, 300)],
  [2, box(0, 50, 400, 200)],
])('the first selection for the ratio %s', (aspect, expected) => {
  expect(initialCropSelection(picture, aspect)).toEqual(expected)
})

test('rounding never puts the first selection outside the picture', () => {
  const heights = Array.from({ length: 500 }, (_, index) => index + 1)
  const tops = heights.map((height) => initialCropSelection({ width: 4000, height }, 8 / 5).y)
  expect(Math.min(...tops)).toBe(0)
})

test('a move stops at the edges and keeps the size', () => {
  expect(moveCropSelection(box(100, 100, 120, 60), 999, -999, picture)).toEqual(box(280, 0, 120, 60))
})

test.each([
  ['se', 10, 20, undefined, box(100, 100, 130, 80)],
  ['nw', 10, 20, undefined, box(110, 120, 110, 40)],
  ['ne', 999, -999, undefined, box(100, 0, 300, 160)],
  ['sw', 999, -999, undefined, box(196, 100, 24, 24)],
  ['se', 30, 10, 2, box(100, 100, 150, 75)],
  ['se', 30, 20, 2, box(100, 100, 160, 80)],
  ['nw', -999, 0, 2, box(0, 50, 220, 110)],
  ['se', -999, 0, 3, box(100, 100, 24, 8)],
] as const)('the corner %s pulled by %i, %i at the ratio %s', (handle, dx, dy, aspect, expected) => {
  expect(resizeCropSelection(box(100, 100, 120, 60), handle, dx, dy, picture, aspect)).toEqual(expected)
})

test.each([undefined, 1])('a picture below the smallest size stays whole (ratio %s)', (aspect) => {
  const whole = box(0, 0, 20, 20)
  expect(resizeCropSelection(whole, 'se', -9, -9, whole, aspect)).toEqual(whole)
})

test('ratios are named where they have a name', () => {
  expect([1.9, 16 / 9, 2, 1.23456].map(cropRatioLabel)).toEqual(['19:10', '16:9', '2:1', '1.235:1'])
})

test.each([
  [{ purpose: 'user-avatar', aspect: null }, 1, 1],
  [{ purpose: 'user-avatar', aspect: 0 }, undefined, undefined],
  [{ purpose: 'event-cover', aspect: Infinity }, undefined, 1.9],
  [{ purpose: 'event-cover', aspect: 2 }, 2, 2],
] as const)('the ratios of %o', (options, aspect, previewAspect) => {
  expect(resolveCropOptions(options)).toMatchObject({ aspect, previewAspect })
})

test.each([
  ['user-avatar', 'image/png', 0, '不能超过 8 MB'],
  ['user-avatar', 'image/gif', 8_388_609, '不能超过 8 MB'],
  ['match-evidence', 'image/png', 2_097_153, '不能超过 2 MB'],
  ['match-evidence', 'image/webp', 1, '请选择支持的图片格式'],
  ['chat-image', 'image/gif', 1, '请选择支持的图片格式'],
] as const)('%s refuses %s of %i bytes', (purpose, type, size, message) => {
  expect(() => checkCropFile({ type, size } as File, { purpose })).toThrow(message)
})
