import type { BrowserWindow, Rectangle } from 'electron'

const FRAME = 16

export interface Pose extends Rectangle {
  opacity: number
}

/** Returns the pose at `progress` (0 to 1) between `from` and `to`. The movement is fast at first. */
function poseBetween(from: Pose, to: Pose, progress: number): Pose {
  const eased = 1 - (1 - progress) ** 3
  const between = (key: keyof Pose) => from[key] + (to[key] - from[key]) * eased
  return {
    x: Math.round(between('x')),
    y: Math.round(between('y')),
    width: Math.round(between('width')),
    height: Math.round(between('height')),
    opacity: between('opacity'),
  }
}

/** Moves and fades one window. A new movement replaces the running one and starts at the pose reached so far. */
export function createMotion(window: BrowserWindow, start: Pose) {
  let pose = start
  let timer: NodeJS.Timeout | undefined

  const stop = () => clearInterval(timer)

  function place(next: Pose) {
    const { opacity, ...bounds } = (pose = next)
    window.setBounds(bounds)
    window.setOpacity(opacity)
  }

  return {
    stop,
    pose: () => pose,

    /** Moves the window to `target` within `duration` ms, or immediately if `duration` is 0. Then calls `arrived`. */
    moveTo(target: Pose, duration: number, arrived = () => {}) {
      stop()
      const from = pose
      // `Date.now()` would jump if the system clock were set back during the movement.
      const began = performance.now()
      const step = () => {
        const progress = duration > 0 ? Math.min(1, (performance.now() - began) / duration) : 1
        place(progress < 1 ? poseBetween(from, target, progress) : target)
        if (progress < 1) return
        stop()
        arrived()
      }
      if (duration > 0) timer = setInterval(step, FRAME)
      else step()
    },
  }
}
