import type { BrowserWindow, Rectangle } from 'electron'

const FRAME = 16

export interface Pose extends Rectangle {
  opacity: number
}

/** Where a window is on its way, fast at first; `progress` runs from 0 to 1. */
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

/** Moves and fades one window. It is on one way at a time: a new one starts where the last had come to. */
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

    /** At once when it takes no time. */
    moveTo(target: Pose, duration: number, arrived = () => {}) {
      stop()
      const from = pose
      // Not the time of day, which may be set back on the way.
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
