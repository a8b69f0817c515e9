import {
  clamp,
  distance,
  headingOn,
  planCursorPath,
  pointOn,
  wrapAngle,
  type CursorPath,
  type Point,
  type Size,
} from './path'
import { createSpring, restSpring, springSettled, stepSpring } from './springs'

/** The pointer as it is drawn at one moment. */
export interface CursorFrame {
  /** The position of the tip. */
  x: number
  y: number
  moving: boolean
  /** The shape's CSS transform, with the tip as its origin. */
  matrix: string
  /** How far the shape reaches from its tip, with a small margin. The caption stands outside this area. */
  leftExtent: number
  rightExtent: number
  topExtent: number
  bottomExtent: number
}

const STEPS_PER_SECOND = 240
/** Where the arrow points when it isn't turned: up and to the left. */
const REST_HEADING = (-3 * Math.PI) / 4
const MAX_LEAN = (76 * Math.PI) / 180
/** Moves shorter than this, in pixels, neither turn nor stretch the pointer. */
const LIVELY_TRAVEL = 196
/** The corners of the drawn arrow, relative to its tip. */
const CORNERS: [number, number][] = [
  [-3, -2],
  [23, -2],
  [23, 28],
  [-3, 28],
]
const AIR = 4

/** The pointer's movement. Springs drive it along a path, turn it towards the path, and shrink it at a press. */
export class TourCursor {
  position: Point = { x: 0, y: 0 }
  moving = false
  path: CursorPath | undefined
  progress = createSpring(1, 0.12, 0.9)
  rotation = createSpring(0, 0.09, 0.86)
  /** The direction in which the pointer is stretched. */
  axis = createSpring(0, 0.07, 0.82)
  stretchX = createSpring(1, 0.095, 0.72)
  stretchY = createSpring(1, 0.095, 0.72)
  press = createSpring(0, 0.095, 0.8)
  travel = 0
  heading: number | undefined
  reduced = false

  jump(point: Point) {
    this.position = { ...point }
    this.stop()
    this.heading = undefined
  }

  stop() {
    this.path = undefined
    this.moving = false
    for (const spring of [this.rotation, this.axis, this.press]) restSpring(spring, 0)
    for (const spring of [this.stretchX, this.stretchY]) restSpring(spring, 1)
  }

  /** Starts a move, unless one to the same point is running. May be called on every frame. */
  moveTo(point: Point, viewport: Size, reduced = false) {
    const target = { x: clamp(point.x, 0, viewport.width), y: clamp(point.y, 0, viewport.height) }
    if (this.path && distance(this.path.end, target) <= 0.75) return
    this.travel = distance(this.position, target)
    this.reduced = reduced
    if (reduced || this.travel < 0.5) {
      this.jump(target)
      return
    }
    this.path = planCursorPath(this.position, target, viewport, this.moving ? this.heading : undefined)
    this.progress = createSpring(0, clamp((this.travel / 1000) * 0.9, 0.12, 2.2) * 1.2, 0.9)
    this.progress.target = 1
    this.moving = true
  }

  /** Returns the next frame. The springs take short steps, so that they swing alike at every frame rate. */
  tick(seconds: number, pressed = false): CursorFrame {
    this.press.target = pressed ? 1 : 0
    const elapsed = clamp(seconds, 0, 0.25)
    const steps = Math.max(1, Math.ceil(elapsed * STEPS_PER_SECOND))
    for (let step = 0; step < steps; step += 1) this.advance(elapsed / steps)
    if (this.reduced) {
      this.rotation.value = 0
      this.stretchX.value = this.stretchY.value = 1
      this.press.value = this.press.target
    }
    return this.frame()
  }

  private advance(seconds: number) {
    if (this.path && this.moving) this.follow(this.path, seconds)
    if (!this.moving) {
      this.rotation.target = 0
      this.stretchX.target = this.stretchY.target = 1
    }
    for (const spring of [this.rotation, this.axis, this.stretchX, this.stretchY, this.press]) {
      stepSpring(spring, seconds)
    }
  }

  private follow(path: CursorPath, seconds: number) {
    stepSpring(this.progress, seconds)
    const share = clamp(this.progress.value, 0, 1)
    this.position = pointOn(path, share)
    this.heading = headingOn(path, share)

    const speed = Math.max(0, this.progress.velocity) * this.travel
    const vigour = this.travel >= LIVELY_TRAVEL ? clamp(speed / 1000, 0, 1) : 0
    this.axis.target = this.axis.value + wrapAngle(this.heading - this.axis.value)
    this.stretchX.target = 1 + 0.38 * vigour
    this.stretchY.target = 1 - 0.18 * vigour
    // The pointer turns back on the last part of the path, so that it arrives as the usual arrow.
    const lean = 1 - clamp((share - 0.82) / 0.18, 0, 1)
    this.rotation.target = clamp(wrapAngle(this.heading - REST_HEADING), -MAX_LEAN, MAX_LEAN) * vigour * lean

    if (!springSettled(this.progress)) return
    this.position = { ...path.end }
    this.moving = false
  }

  frame(): CursorFrame {
    const along = clamp(this.stretchX.value, 0.92, 1.45)
    const across = clamp(this.stretchY.value, 0.76, 1.08)
    const squeeze = 1 - clamp(this.press.value, 0, 1.1) * 0.1
    const [cos, sin] = [Math.cos(this.axis.value), Math.sin(this.axis.value)]
    const skew = (along - across) * cos * sin
    const [s11, s22] = [along * cos ** 2 + across * sin ** 2, along * sin ** 2 + across * cos ** 2]
    const [turnCos, turnSin] = [Math.cos(this.rotation.value), Math.sin(this.rotation.value)]
    const m11 = squeeze * (s11 * turnCos + skew * turnSin)
    const m12 = squeeze * (skew * turnCos - s11 * turnSin)
    const m21 = squeeze * (skew * turnCos + s22 * turnSin)
    const m22 = squeeze * (s22 * turnCos - skew * turnSin)

    const xs = CORNERS.map(([x, y]) => m11 * x + m12 * y)
    const ys = CORNERS.map(([x, y]) => m21 * x + m22 * y)
    return {
      ...this.position,
      moving: this.moving,
      matrix: `matrix(${[m11, m21, m12, m22, 0, 0].join(', ')})`,
      leftExtent: Math.max(0, -Math.min(...xs)) + AIR,
      rightExtent: Math.max(0, ...xs) + AIR,
      topExtent: Math.max(0, -Math.min(...ys)) + AIR,
      bottomExtent: Math.max(0, ...ys) + AIR,
    }
  }
}
