import type { BrowserWindow, Screen } from 'electron'
import type { VoiceWidgetPrefs } from '../../../bridge'
import { contains } from './layout'

const CURSOR_MS = 80
const FADED = 0.45
const FADE_MS = 180
const FADE_STEP_MS = 16
const MOVE_HOLD_MS = 300

interface Deps {
  window: Pick<BrowserWindow, 'getBounds' | 'setOpacity' | 'isDestroyed'>
  screen: Pick<Screen, 'getCursorScreenPoint'>
  prefs: () => VoiceWidgetPrefs
  onBackground: () => void
}

/**
 * Changes the widget while the cursor is over it. A widget that lets clicks pass through fades, and a transparent one
 * gets a background. The cursor is polled, because a page gets no mouse events in an area that drags its window.
 */
export function createHover({ window, screen, prefs, onBackground }: Deps) {
  let cursorTimer: NodeJS.Timeout | undefined
  let fadeTimer: NodeJS.Timeout | undefined
  let opacity = 1
  let targetOpacity = 1
  let background = false
  let heldUntil = 0

  const takesBackground = () => prefs().transparent && !prefs().clickThrough

  function setOpacity(value: number) {
    if (value !== opacity && !window.isDestroyed()) window.setOpacity(value)
    opacity = value
  }

  function resetOpacity() {
    clearInterval(fadeTimer)
    setOpacity((targetOpacity = 1))
  }

  function fadeVoiceWidget(target: number) {
    if (target === targetOpacity) return
    targetOpacity = target
    const [from, began] = [opacity, performance.now()]
    clearInterval(fadeTimer)
    fadeTimer = setInterval(() => {
      const t = Math.min(1, (performance.now() - began) / FADE_MS)
      setOpacity(t === 1 ? target : from + (target - from) * t * t * (3 - 2 * t))
      if (t === 1) clearInterval(fadeTimer)
    }, FADE_STEP_MS).unref()
  }

  function setBackground(shown: boolean) {
    if (shown === background) return
    background = shown
    onBackground()
  }

  function followCursor() {
    if (!takesBackground()) heldUntil = 0
    const inside = contains(window.getBounds(), screen.getCursorScreenPoint())
    fadeVoiceWidget(prefs().clickThrough && inside ? FADED : 1)
    setBackground(takesBackground() && (inside || performance.now() < heldUntil))
  }

  function stop() {
    clearInterval(cursorTimer)
    cursorTimer = undefined
    heldUntil = 0
    resetOpacity()
    setBackground(false)
  }

  return {
    stop,
    hasBackground: () => background,
    /** Called while the window is visible, for example after a change of the preferences. */
    watchVoiceWidgetHover() {
      const { clickThrough, transparent } = prefs()
      if (!clickThrough && !transparent) return stop()
      if (!clickThrough) resetOpacity()
      cursorTimer ??= setInterval(followCursor, CURSOR_MS).unref()
      followCursor()
    },
    /** Keeps the background while the window is dragged. The window lags behind, so the cursor may be outside. */
    holdBackground() {
      if (!cursorTimer || !takesBackground()) return
      heldUntil = performance.now() + MOVE_HOLD_MS
      setBackground(true)
    },
  }
}
