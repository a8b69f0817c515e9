const PIXELS_PER_LINE = 16
/** Events closer together than this belong to one gesture. */
const GESTURE_GAP_MS = 100
const STEP_PX = 60
const REVERSAL_PX = 8
/** For this long after a step, a new push can't be told from the touch pad's inertia. */
const INERTIA_MS = 70
const PUSH_PX = 12
const PUSH_GROWTH = 1.6

interface WheelStep {
  /** If true, the caller must prevent the browser's own scrolling. */
  handled: boolean
  direction: -1 | 0 | 1
}

type WheelInput = Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode' | 'ctrlKey'>

/** Creates a detector for one strip. Each horizontal swipe moves the strip by exactly one item, despite its inertia. */
export function horizontalWheel() {
  let distance = 0
  let stepped = false
  let steppedAt = -Infinity
  let lastTime = -Infinity
  let lastDelta = 0

  return (event: WheelInput, timeMs: number, pageSize: number): WheelStep => {
    if (event.ctrlKey || Math.abs(event.deltaX) <= Math.abs(event.deltaY))
      return { handled: false, direction: 0 }

    const delta = event.deltaX * ([1, PIXELS_PER_LINE, pageSize][event.deltaMode] ?? 1)
    const reversal = Math.sign(delta) !== Math.sign(distance) && Math.abs(delta) >= REVERSAL_PX
    const push = Math.abs(delta) >= PUSH_PX && Math.abs(delta) > PUSH_GROWTH * Math.abs(lastDelta)
    const again = stepped && (reversal || (push && timeMs - steppedAt >= INERTIA_MS))
    if (again || timeMs - lastTime > GESTURE_GAP_MS) {
      distance = 0
      stepped = false
    }
    lastTime = timeMs
    lastDelta = delta
    if (stepped) return { handled: true, direction: 0 }

    distance += delta
    if (Math.abs(distance) < STEP_PX) return { handled: true, direction: 0 }
    stepped = true
    steppedAt = timeMs
    return { handled: true, direction: distance > 0 ? 1 : -1 }
  }
}
