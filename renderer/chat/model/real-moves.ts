/** In px. A hand that rests on the mouse moves the pointer by less than this all the time. */
const JITTER = 4

/** Wraps a handler of `pointermove`, so that it is only called when the user really moves the pointer. */
export function onRealMove(run: (event: PointerEvent) => void) {
  let last = { x: -JITTER, y: -JITTER }
  return (event: PointerEvent) => {
    const { clientX: x, clientY: y } = event
    if (Math.hypot(x - last.x, y - last.y) < JITTER) return
    last = { x, y }
    run(event)
  }
}
