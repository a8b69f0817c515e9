/**
 * Plans the curve along which the pointer travels, and evaluates it. The planner builds candidates
 * that differ in their sideways bend, drops those that leave the window and keeps the cheapest;
 * the point and heading functions then read the chosen curve at a share from 0 to 1. Nothing here
 * keeps state between calls.
 */
export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** A cubic Bézier curve in the window's pixels. */
export interface CursorPath {
  start: Point
  first: Point
  second: Point
  end: Point
}

const CANDIDATES = 20
const SAMPLES = 32

export const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value))
export const distance = (a: Point, b: Point) => Math.hypot(b.x - a.x, b.y - a.y)
/** Returns the same direction as an angle between -π and π. */
export const wrapAngle = (angle: number) => Math.atan2(Math.sin(angle), Math.cos(angle))

export function pointOn({ start, first, second, end }: CursorPath, t: number): Point {
  const rest = 1 - t
  const [a, b, c, d] = [rest ** 3, 3 * rest ** 2 * t, 3 * rest * t ** 2, t ** 3]
  return {
    x: a * start.x + b * first.x + c * second.x + d * end.x,
    y: a * start.y + b * first.y + c * second.y + d * end.y,
  }
}

/**
 * The angle of the curve's derivative. As y grows downwards, 0 points right and π/2 points down.
 */
export function headingOn({ start, first, second, end }: CursorPath, t: number) {
  const rest = 1 - t
  const [a, b, c] = [3 * rest ** 2, 6 * rest * t, 3 * t ** 2]
  return Math.atan2(
    a * (first.y - start.y) + b * (second.y - first.y) + c * (end.y - second.y),
    a * (first.x - start.x) + b * (second.x - first.x) + c * (end.x - second.x),
  )
}

/** Returns the path's length, or undefined if the path leaves the window. */
function lengthInside(path: CursorPath, { width, height }: Size) {
  let length = 0
  let before = path.start
  for (let sample = 1; sample <= SAMPLES; sample += 1) {
    const point = pointOn(path, sample / SAMPLES)
    // Points exactly on the border count as inside, so a target clamped to the window's edge can
    // still be reached by a curve.
    if (point.x < 0 || point.y < 0 || point.x > width || point.y > height) return undefined
    length += distance(before, point)
    before = point
  }
  return length
}

/** Plans a slight curve, like that of a hand, inside the window. `heading` is the direction of a running move. */
export function planCursorPath(start: Point, end: Point, viewport: Size, heading?: number): CursorPath {
  const [dx, dy] = [end.x - start.x, end.y - start.y]
  const dist = Math.hypot(dx, dy)
  // The straight line remains the result for moves under 10 px and when no candidate stays inside.
  let best: CursorPath = {
    start,
    first: { x: start.x + dx / 3, y: start.y + dy / 3 },
    second: { x: start.x + (dx * 2) / 3, y: start.y + (dy * 2) / 3 },
    end,
  }
  if (dist < 10) return best

  const course = Math.atan2(dy, dx)
  // A running move keeps its direction up to 60° off the new course, so that a new target causes
  // no sharp kink.
  const turn = heading === undefined ? 0 : clamp(wrapAngle(heading - course), -Math.PI / 3, Math.PI / 3)
  const launch = course + turn
  const bend = Math.min(120, dist * 0.277)
  // Without a running move `turn` is 0, which prefers the right-hand side of the course.
  const preferred = Math.sin(turn) >= 0 ? bend : -bend
  const [nx, ny] = [-dy / dist, dx / dist]

  let lowest = Infinity
  for (let candidate = 0; candidate < CANDIDATES; candidate += 1) {
    // Runs from -bend to +bend in 19 equal steps: over 300 px, from -83.1 to 83.1 in steps of
    // about 8.7.
    const offset = bend * ((2 * candidate) / (CANDIDATES - 1) - 1)
    const path = {
      start,
      first: {
        x: start.x + Math.cos(launch) * dist * 0.42 + nx * offset * 0.58,
        y: start.y + Math.sin(launch) * dist * 0.42 + ny * offset * 0.58,
      },
      second: { x: end.x - dx * 0.15 + nx * offset * 0.42, y: end.y - dy * 0.15 + ny * offset * 0.42 },
      end,
    }
    const length = lengthInside(path, viewport)
    if (length === undefined) continue
    // Being 10 px off the preferred bend costs 8, as much as 40 px of extra length.
    const cost = Math.abs(offset - preferred) * 0.8 + length * 0.2
    if (cost < lowest) {
      lowest = cost
      best = path
    }
  }
  return best
}
