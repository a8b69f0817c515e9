import type { Dock } from 'electron'
import { complete } from './missing'
import { record } from './record'

export const dock = complete('app.dock', {
  async show() {
    record.dockVisible = true
  },
  hide() {
    record.dockVisible = false
  },
  isVisible: () => record.dockVisible,
  setIcon: () => {},
} satisfies Pick<Dock, 'show' | 'hide' | 'isVisible' | 'setIcon'>)
