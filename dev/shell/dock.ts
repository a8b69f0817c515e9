import type { Dock } from 'electron'
import { complete } from './missing'
import { record } from './record'
import { windows } from './windows'

export const dock = complete('app.dock', {
  /** The system makes the application a regular one anew, and its window is without the keyboard meanwhile. */
  async show() {
    record.dockVisible = true
    const focused = [...windows.values()].find((window) => window.isFocused())
    focused?.blur()
    await new Promise((resolve) => setTimeout(resolve, 50))
    if (focused && !focused.isDestroyed()) focused.focus()
  },
  hide() {
    record.dockVisible = false
  },
  isVisible: () => record.dockVisible,
  setIcon: () => {},
} satisfies Pick<Dock, 'show' | 'hide' | 'isVisible' | 'setIcon'>)
