import { EventEmitter } from 'node:events'
import type { BaseWindowConstructorOptions } from 'electron'
import { completeClass } from './missing'

export const baseWindows = new Set<BaseWindow>()

/** A window without a page. Hidden, it only hears what the system tells all windows, and counts as one of them. */
export class BaseWindow extends EventEmitter {
  constructor({ show = true }: BaseWindowConstructorOptions = {}) {
    super()
    if (show) throw new Error('The stand-in shell cannot show a window without a page')
    baseWindows.add(this)
  }
}

completeClass('BaseWindow', BaseWindow)
