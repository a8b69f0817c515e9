import { EventEmitter } from 'node:events'
import type { BaseWindowConstructorOptions } from 'electron'
import { completeClass } from './missing'

export const baseWindows = new Set<BaseWindow>()

/** A window without a page. It can only be hidden: the client uses it to hear that the Windows session ends. */
export class BaseWindow extends EventEmitter {
  constructor({ show = true }: BaseWindowConstructorOptions = {}) {
    super()
    if (show) throw new Error('The stand-in shell cannot show a window without a page')
    baseWindows.add(this)
  }
}

completeClass('BaseWindow', BaseWindow)
