const TOGGLES = 4
const WITHIN_MS = 3_000

/** Recognises when the widget is quickly switched off and on twice. This brings back a widget that is out of sight. */
export function createToggleGesture() {
  let enabled = false
  let count = 0
  let firstAt = 0

  return {
    restart(seen: boolean) {
      enabled = seen
      count = 0
    },
    /** Returns true if the widget was just switched on or off for the fourth time within `WITHIN_MS`. */
    countWidgetToggle(seen: boolean): boolean {
      if (seen === enabled) return false
      enabled = seen
      const now = performance.now()
      if (count === 0 || now - firstAt > WITHIN_MS) [count, firstAt] = [0, now]
      count = (count + 1) % TOGGLES
      return count === 0
    },
  }
}
