import type { Rectangle } from 'electron'
import type { Browser } from './browser'
import type { Line } from './cdp'
import { settings } from './settings'

export type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

export interface Place {
  bounds: Rectangle
  state: WindowState
}

// The browser shows a page below its tabs and address, and makes no window smaller than this.
const TOOLBAR = 87
const LEAST = { width: 500, height: 200 }
const LOOK_MS = 500

/** The browser's window around a page of this size. */
export const outerBounds = ({ x, y, width, height }: Rectangle) => ({
  left: x,
  top: y,
  width: Math.max(width, LEAST.width),
  height: Math.max(height, LEAST.height) + TOOLBAR,
})

/** Without a screen the page is given its exact size, however small. */
export const sizePage = (line: Line, { width, height }: Rectangle) =>
  line.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false })

export function createPagePlace({ browser }: Browser, line: Line, windowId: number) {
  const set = (bounds: Parameters<typeof browser.send<'Browser.setWindowBounds'>>[1] & object) =>
    browser.send('Browser.setWindowBounds', bounds)

  return {
    async move({ bounds, state }: Place) {
      if (settings.headless) {
        await Promise.all([set({ windowId, bounds: outerBounds(bounds) }), sizePage(line, bounds)])
        return
      }
      // The browser takes a state or a place, never both at once.
      await set({ windowId, bounds: { windowState: state } })
      if (state === 'normal') await set({ windowId, bounds: outerBounds(bounds) })
    },

    /** On a screen the user moves the browser's own windows, and the browser tells nobody. */
    watch(changed: (place: Place) => void) {
      if (settings.headless) return
      let last = ''
      const timer = setInterval(async () => {
        const { bounds } = await browser.send('Browser.getWindowBounds', { windowId })
        const now = JSON.stringify(bounds)
        if (now === last) return
        const { left: x = 0, top: y = 0, width = 0, height = 0, windowState: state = 'normal' } = bounds
        if (last) changed({ bounds: { x, y, width, height: height - TOOLBAR }, state })
        last = now
      }, LOOK_MS).unref()
      return () => clearInterval(timer)
    },
  }
}
