import type { Dock } from 'electron'
import { complete } from './missing'
import { record } from './record'
import { windows } from './windows'

export const dock = complete('app.dock', {
  /** Takes the keyboard from the application's window for a moment, as macOS does when the icon appears in the Dock. */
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
