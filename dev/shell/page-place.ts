import type { Rectangle } from 'electron'
import type { Browser } from './browser'
import type { Line } from './cdp'
import { settings } from './settings'

export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

export interface Place {
  bounds: Rectangle
  state: WindowState
}

// A window with tabs shows its page below them and the address, and is never smaller than this.
const TOOLBAR = 87
const LEAST = { width: 500, height: 200 }
const LOOK_MS = 500

/** The window with tabs around a page of this size. */
export const outerBounds = ({ x, y, width, height }: Rectangle) => ({
  left: x,
  top: y,
  width: Math.max(width, LEAST.width),
  height: Math.max(height, LEAST.height) + TOOLBAR,
})

/** Without a screen the page is given its exact size, however small. */
export const sizePage = (line: Line, { width, height }: Rectangle) =>
  line.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false })

export function createPagePlace({ browser }: Browser, line: Line, windowId: number, hasTabs: boolean) {
  const around = ({ x, y, ...size }: Rectangle) =>
    hasTabs ? outerBounds({ x, y, ...size }) : { left: x, top: y, ...size }
  const set = (bounds: Parameters<typeof browser.send<'Browser.setWindowBounds'>>[1] & object) =>
    browser.send('Browser.setWindowBounds', bounds)
  /** The window as last seen. Forgotten with each move of our own, which must not pass for the user's. */
  let last = ''

  return {
    async move({ bounds, state }: Place) {
      if (settings.headless) {
        await Promise.all([set({ windowId, bounds: outerBounds(bounds) }), sizePage(line, bounds)])
        return
      }
      // The browser takes a state or a place, never both at once.
      last = ''
      await set({ windowId, bounds: { windowState: state } })
      if (state === 'normal') await set({ windowId, bounds: around(bounds) })
      last = ''
    },

    /** Gives the page the keyboard. */
    async raise() {
      if (!settings.headless) await line.send('Page.bringToFront')
    },

    /** On a screen the user moves the browser's own windows, and the browser tells nobody. */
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
