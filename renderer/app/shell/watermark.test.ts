import { expect, test } from 'vitest'
import { bayerMatrix8, ditherAlpha, msUntilMidnight, watermarkDate, watermarkTileSize } from './watermark'

test('the local day in six digits', () => {
  expect(watermarkDate(new Date(2026, 0, 3, 23, 59))).toBe('260103')
})

test.each([
  [new Date(2026, 0, 3, 23, 0), 3_600_000],
  [new Date(2026, 11, 31, 23, 59, 59, 500), 1000],
])('after %s the next day is waited for %i ms', (now, wait) => {
  expect(msUntilMidnight(now)).toBe(wait)
})

test('each threshold of the dither matrix stands once, in the standard order', () => {
  expect(bayerMatrix8[0]).toEqual([0, 32, 8, 40, 2, 34, 10, 42])
  expect(bayerMatrix8[1]).toEqual([48, 16, 56, 24, 50, 18, 58, 26])
  expect(new Set(bayerMatrix8.flat()).size).toBe(64)
  const half = bayerMatrix8.flatMap((row, y) => row.filter((_threshold, x) => ditherAlpha(128, x, y)))
  expect(half).toHaveLength(32)
})

test.each([
  [1, 201, 201],
  [1.5, 301, 301 / 1.5],
  [2, 401, 200.5],
  [0, 201, 201],
  [Number.NaN, 201, 201],
])('at a pixel ratio of %d a tile of 200 px is %i device pixels wide', (ratio, pixels, width) => {
  expect(watermarkTileSize(69, 100, ratio)).toMatchObject({ pixelWidth: pixels, width, scaleX: pixels / 200 })
})
