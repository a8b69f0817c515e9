import { expect, test } from 'vitest'
import { placeCoachCard, placeRect, type Rect } from './placement'
import { holesFor } from './spotlight'

const viewport = { width: 1000, height: 700 }
const card = { width: 330, height: 200 }
const box = (left: number, top: number, width: number, height: number): Rect => ({ left, top, width, height })

test.each<[string, Rect[], number, number]>([
  ['nothing to keep clear of: in the middle', [], 335, 250],
  ['below its target', [box(100, 100, 120, 40)], 100, 156],
  ['above one at the bottom', [box(100, 640, 120, 40)], 100, 424],
  ['beside one as high as the window', [box(0, 0, 300, 700)], 316, 12],
  ['clear of the menu that will open', [box(100, 100, 120, 40), box(100, 148, 176, 190)], 292, 148],
])('the card stands %s', (_case, obstacles, left, top) => {
  expect(placeCoachCard(obstacles, card, viewport)).toEqual({ left, top })
})

test('in a window too small for it the card begins at the margin', () => {
  expect(placeCoachCard([box(10, 10, 50, 20)], card, { width: 300, height: 150 })).toEqual({
    left: 12,
    top: 12,
  })
})

test.each<[string, Rect, [number, number], 'left' | 'center' | 'side', Rect]>([
  ['below its button', box(100, 100, 80, 40), [176, 190], 'left', box(100, 148, 176, 190)],
  ['above, where there is more room', box(100, 600, 80, 40), [176, 190], 'left', box(100, 402, 176, 190)],
  ['centred, kept in the window', box(970, 100, 20, 40), [48, 196], 'center', box(944, 148, 48, 196)],
  ['to the left', box(500, 100, 40, 40), [196, 56], 'side', box(296, 92, 196, 56)],
  [
    'to the right where the left is too narrow',
    box(100, 100, 40, 40),
    [196, 56],
    'side',
    box(148, 92, 196, 56),
  ],
  ['shrunk to the window', box(100, 100, 40, 40), [2000, 900], 'left', box(8, 8, 984, 684)],
])('a menu opens %s', (_case, anchor, [width, height], mode, expected) => {
  expect(placeRect(anchor, { width, height }, viewport, mode)).toEqual(expected)
})

test('a hole shows all sides of its ring at the edges, and none is left of what lies outside', () => {
  const boxes = [box(-5, -5, 60, 50), box(950, 670, 55, 35), box(1200, 20, 50, 50)]
  expect(holesFor(boxes, viewport)).toEqual([box(1, 1, 54, 44), box(950, 670, 49, 29)])
})
