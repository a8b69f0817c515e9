import type { BrowserWindow } from 'electron'

/** Holds at most one window for each key, such as an order number. A window that is closing no longer counts. */
export function createWindowSet<Key>() {
  const windows = new Map<Key, BrowserWindow>()
  const holds = (key: Key, window: BrowserWindow) => windows.get(key) === window

  return {
    holds,

    add(key: Key, window: BrowserWindow) {
      windows.set(key, window)
      const forget = () => void (holds(key, window) && windows.delete(key))
      window.on('close', forget)
      // A window that is destroyed emits `closed`, but not `close`.
      window.on('closed', forget)
    },

    /** Brings the window to the front; false when there is none. */
    focus(key: Key): boolean {
      const window = windows.get(key)
      if (window?.isMinimized()) window.restore()
      window?.focus()
      return window !== undefined
    },

    close(key: Key) {
      const window = windows.get(key)
      windows.delete(key)
      window?.close()
    },

    closeAll() {
      const all = [...windows.values()]
      windows.clear()
      for (const window of all) window.close()
    },
  }
}
