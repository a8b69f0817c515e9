import { expect, test } from 'vitest'
import { horizontalWheel } from './horizontal-wheel'

type Move = [
  timeMs: number,
  deltaX: number,
  more?: { deltaY?: number; deltaMode?: number; ctrlKey?: boolean },
]

/** Returns the step after each move, in a strip 500 px wide. */
function swipe(moves: Move[]) {
  const detect = horizontalWheel()
  return moves.map(([timeMs, deltaX, more]) => {
    const { handled, direction } = detect(
      { deltaX, deltaY: 0, deltaMode: 0, ctrlKey: false, ...more },
      timeMs,
      500,
    )
    return handled ? direction : 'left alone'
  })
}

const line = { deltaMode: 1 }
test.each<[string, Move[], (number | string)[]]>([
  ['as much down as right', [[0, 30, { deltaY: 30 }]], ['left alone']],
  ['zooming', [[0, 90, { ctrlKey: true }]], ['left alone']],
  [
    'wheel notches',
    [
      [0, 1, line],
      [90, 1, line],
      [180, 1, line],
      [270, 1, line],
    ],
    [0, 0, 0, 1],
  ],
  [
    'notches with a rest between',
    [
      [0, 1, line],
      [90, 1, line],
      [180, 1, line],
      [290, 1, line],
    ],
    [0, 0, 0, 0],
  ],
  ['a page', [[0, -1, { deltaMode: 2 }]], [-1]],
  [
    'one swipe with its inertia',
    [
      [0, 70],
      [16, 60],
      [32, 50],
      [130, 40],
      [220, 30],
    ],
    [1, 0, 0, 0, 0],
  ],
  [
    'a second push',
    [
      [0, 70],
      [40, 10],
      [80, 70],
    ],
    [1, 0, 1],
  ],
  [
    'a push too soon to be one',
    [
      [0, 70],
      [20, 10],
      [40, 70],
    ],
    [1, 0, 0],
  ],
  [
    'back again',
    [
      [0, 70],
      [16, -8],
      [32, -52],
    ],
    [1, 0, -1],
  ],
])('%s', (_case, moves, steps) => expect(swipe(moves)).toEqual(steps))
