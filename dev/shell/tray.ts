import { EventEmitter } from 'node:events'
import type { Tray as ElectronTray } from 'electron'
import type { Menu } from './menu'
import { completeClass } from './missing'
import { NativeImage } from './native-image'
import { record } from './record'

type Supported = Pick<ElectronTray, 'setToolTip' | 'setTitle' | 'getBounds' | 'isDestroyed' | 'destroy'>

export class Tray extends EventEmitter implements Supported {
  toolTip = ''
  menu: Menu | null = null
  private image: NativeImage

  constructor(image: NativeImage | string) {
    super()
    this.image = typeof image === 'string' ? NativeImage.createFromPath(image) : image
    if (typeof image === 'string' && this.image.isEmpty())
      throw new Error(`Failed to load image from path '${image}'`)
    record.tray = this
  }

  setImage(image: NativeImage) {
    this.image = image
  }
  setToolTip(text: string) {
    this.toolTip = text
  }
  setTitle() {}
  setContextMenu(menu: Menu | null) {
    this.menu = menu
  }
  popUpContextMenu(menu = this.menu) {
    menu?.popup()
  }
  getBounds() {
    return { ...record.trayBounds }
  }
  isDestroyed() {
    return record.tray !== this
  }
  destroy() {
    if (record.tray === this) record.tray = null
  }
}

completeClass('Tray', Tray)
