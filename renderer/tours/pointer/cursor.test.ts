/*
 * Checks the pointer's planned curves and its movement over time, without any DOM. The first tests
 * look at the control points alone; the later ones drive a TourCursor frame by frame through
 * `tick` and compare positions, shapes and durations.
 */
import { expect, test } from 'vitest'
import { TourCursor } from './cursor'
import { planCursorPath, type Point } from './path'

const viewport = { width: 1280, height: 800 }

/** Returns how far a path bends to its side, as a share of the allowed maximum. */
function bendOf(start: Point, end: Point, heading?: number) {
  const { second } = planCursorPath(start, end, viewport, heading)
  const [dx, dy] = [end.x - start.x, end.y - start.y]
  const length = Math.hypot(dx, dy)
  // Projects `second` onto the normal of the course and divides by the planner's factor 0.42,
  // which gives back the offset it chose.
  const aside = ((second.y - start.y) * dx - (second.x - start.x) * dy) / length / 0.42
  return aside / Math.min(120, length * 0.277)
}

const at = (x: number, y: number) => ({ x, y })

// The planner tries offsets at odd nineteenths of the maximum. Ten pixels above the bottom edge,
// 3/19 of 120 dips about 7 px and fits, while 5/19 would dip about 12 px and leave the window.
test.each([
  ['freely, it bends to its right', at(100, 100), at(600, 400), undefined, 1],
  ['along the bottom edge, as far as the window allows', at(10, 790), at(1270, 790), undefined, 3 / 19],
  ['under way to the left of its course, to that side', at(200, 400), at(900, 400), -1, -1],
  ['from outside a window that shrank, it goes straight', at(1400, 400), at(600, 400), undefined, 0],
  ['a few pixels, it goes straight', at(100, 100), at(106, 107), undefined, 0],
])('%s', (_case, start, end, heading, bend) => {
  expect(bendOf(start, end, heading)).toBeCloseTo(bend, 5)
})

test('a move that turns back starts no more than 60° off its new course', () => {
  const { start, first } = planCursorPath(at(600, 400), at(900, 400), viewport, Math.PI * 0.9)
  // Takes away the sideways bend, 83.1 * 0.58 px, so that only the launch direction is left to
  // measure.
  const [dx, dy] = [first.x - start.x, first.y - start.y - 0.277 * 300 * 0.58]
  expect(Math.atan2(dy, dx)).toBeCloseTo(Math.PI / 3, 2)
})

function travel(distance: number, framesPerSecond: number) {
  const cursor = new TourCursor()
  cursor.jump(at(100, 400))
  cursor.moveTo(at(100 + distance, 400), viewport)
  const frames = []
  // The limit of 1000 frames keeps a move that never settles from hanging the test.
  while (cursor.moving && frames.length < 1000) frames.push(cursor.tick(1 / framesPerSecond))
  return { frames, end: cursor.position }
}

// The distances lie on both sides of the 196 px from which a move turns and stretches the pointer.
test.each([
  [800, true],
  [190, false],
])('over %i px it arrives exactly; with changes of its shape on the way: %s', (distance, lively) => {
  const { frames, end } = travel(distance, 60)
  expect(end).toEqual(at(100 + distance, 400))
  const shapes = new Set(frames.map(({ matrix }) => matrix))
  expect(shapes.size > 10).toBe(lively)
})

test('it takes as long on a slow display as on a fast one', () => {
  const seconds = [30, 144].map((rate) => travel(800, rate).frames.length / rate)
  // One decimal allows 0.05 s, a little more than one frame at 30 per second.
  expect(seconds[0]).toBeCloseTo(seconds[1]!, 1)
})

test('aiming at the same place again lets the move go on; a new place replans it', () => {
  const cursor = new TourCursor()
  cursor.moveTo(at(500, 300), viewport)
  cursor.tick(0.2)
  const { path } = cursor
  cursor.moveTo(at(500.7, 300), viewport)
  expect(cursor.path).toBe(path)
  // The 0.8 px count from 500, since the call with 500.7 left the path's end as it was.
  cursor.moveTo(at(500.8, 300), viewport)
  expect(cursor.path).not.toBe(path)
  expect(cursor.progress.value).toBe(0)
})

test('a frame that comes late moves it on by a quarter of a second', () => {
  const [late, quarter] = [10, 0.25].map((seconds) => {
    const cursor = new TourCursor()
    cursor.moveTo(at(900, 600), viewport)
    return cursor.tick(seconds)
  })
  expect(late).toEqual(quarter)
})

test('with reduced motion it is there at once, inside the window, and changes shape only while it presses', () => {
  const cursor = new TourCursor()
  cursor.moveTo(at(5000, -20), viewport, true)
  const resting = { x: 1280, y: 0, moving: false, matrix: 'matrix(1, 0, 0, 1, 0, 0)' }
  // The arrow's corners plus the margin of 4: 3 + 4, 23 + 4, 2 + 4 and 28 + 4.
  const extents = { leftExtent: 7, rightExtent: 27, topExtent: 6, bottomExtent: 32 }
  expect(cursor.tick(0.016)).toEqual({ ...resting, ...extents })

  const { leftExtent, rightExtent, topExtent, bottomExtent } = cursor.tick(0.016, true)
  const squeezed = [leftExtent, rightExtent, topExtent, bottomExtent].map((extent) => extent.toFixed(1))
  // A full press shrinks the arrow to 0.9 but not the margin: 23 * 0.9 + 4 = 24.7.
  expect(squeezed).toEqual(['6.7', '24.7', '5.8', '29.2'])
})
