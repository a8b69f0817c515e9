import type { Rectangle } from 'electron'
import type { Browser } from './browser'
import type { Line } from './cdp'
import { settings } from './settings'

export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

export interface Place {
  bounds: Rectangle
  state: WindowState
}

// A window with tabs has a toolbar of this height above its page, and can't be smaller than `LEAST`.
const TOOLBAR = 87
const LEAST = { width: 500, height: 200 }
const LOOK_MS = 500

/** Returns the bounds of a window with tabs whose page has this size. */
export const outerBounds = ({ x, y, width, height }: Rectangle) => ({
  left: x,
  top: y,
  width: Math.max(width, LEAST.width),
  height: Math.max(height, LEAST.height) + TOOLBAR,
})

/** Used without a display. Gives the page its exact size, even if a window can't be so small. */
export const sizePage = (line: Line, { width, height }: Rectangle) =>
  line.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false })

export function createPagePlace({ browser }: Browser, line: Line, windowId: number, hasTabs: boolean) {
  const around = ({ x, y, ...size }: Rectangle) =>
    hasTabs ? outerBounds({ x, y, ...size }) : { left: x, top: y, ...size }
  const set = (bounds: Parameters<typeof browser.send<'Browser.setWindowBounds'>>[1] & object) =>
    browser.send('Browser.setWindowBounds', bounds)
  /** The place at the last look. Cleared when we move the window, because only the user's moves are reported. */
  let last = ''

  return {
    async move({ bounds, state }: Place) {
      if (settings.headless) {
        await Promise.all([set({ windowId, bounds: outerBounds(bounds) }), sizePage(line, bounds)])
        return
      }
      // The browser refuses a command that has both a state and a place, so each gets its own command.
      last = ''
      await set({ windowId, bounds: { windowState: state } })
      if (state === 'normal') await set({ windowId, bounds: around(bounds) })
      last = ''
    },

    /** Gives the page the keyboard focus. */
    async raise() {
      if (!settings.headless) await line.send('Page.bringToFront')
    },

    /** Looks regularly whether the user has moved the browser's window, because the browser doesn't report this. */
    watch(changed: (place: Place) => void) {
      if (settings.headless) return
      const timer = setInterval(async () => {
        const { bounds } = await browser.send('Browser.getWindowBounds', { windowId })
        const now = JSON.stringify(bounds)
        if (now === last) return
        const { left: x = 0, top: y = 0, width = 0, height = 0, windowState: state = 'normal' } = bounds
        if (last) changed({ bounds: { x, y, width, height: hasTabs ? height - TOOLBAR : height }, state })
        last = now
      }, LOOK_MS).unref()
      return () => clearInterval(timer)
    },
  }
}
