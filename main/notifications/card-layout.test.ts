import { expect, test } from 'vitest'
import { layoutNotificationCards } from './card-layout'

const area = { x: 100, y: 50, width: 1000, height: 800 }

test.each([
  ['top-left', 116, [66, 146]],
  ['top-right', 728, [66, 146]],
  ['bottom-left', 116, [763, 674]],
  ['bottom-right', 728, [763, 674]],
] as const)('the newest card is nearest to the corner: %s', (corner, x, tops) => {
  const places = layoutNotificationCards(area, corner, [71, 80])
  expect(places).toEqual([
    { x, y: tops[0], width: 356, height: 71 },
    { x, y: tops[1], width: 356, height: 80 },
  ])
})

test.each([
  ['low', { ...area, height: 100 }, { x: 728, y: 118, width: 356, height: 16 }],
  ['narrow', { ...area, width: 200 }, { x: 116, y: 754, width: 168, height: 80 }],
  ['all but gone', { ...area, width: 1, height: 3 }, { x: 100, y: 52, width: 1, height: 1 }],
])('cards press together where the screen is %s', (_case, small, first) => {
  const places = layoutNotificationCards(small, 'bottom-right', [80, 80, 80])
  expect(places[0]).toEqual(first)
  expect(places.every(({ y }) => y >= small.y)).toBe(true)
})
