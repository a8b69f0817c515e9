import { EventEmitter } from 'node:events'
import type { MenuItemConstructorOptions, PopupOptions } from 'electron'
import { app } from './app'
import type { BrowserWindow } from './browser-window'
import { createEvent } from './events'
import { complete, completeClass } from './missing'
import { record } from './record'
import { windows } from './windows'

type Template = (MenuItemConstructorOptions | MenuItem)[]
type Role = NonNullable<MenuItemConstructorOptions['role']>

const focused = () => [...windows.values()].find((window) => window.isFocused())

/** What menu entries with a standard role do. */
const roles: Partial<Record<Lowercase<Role>, (window: BrowserWindow | undefined) => void>> = {
  undo: (window) => window?.webContents.undo(),
  redo: (window) => window?.webContents.redo(),
  cut: (window) => window?.webContents.cut(),
  copy: (window) => window?.webContents.copy(),
  paste: (window) => window?.webContents.paste(),
  delete: (window) => window?.webContents.delete(),
  selectall: (window) => window?.webContents.selectAll(),
  reload: (window) => window?.webContents.reload(),
  toggledevtools: (window) => window?.webContents.toggleDevTools(),
  togglefullscreen: (window) => window?.setFullScreen(!window.isFullScreen()),
  minimize: (window) => window?.minimize(),
  zoom: (window) => (window?.isMaximized() ? window.unmaximize() : window?.maximize()),
  close: (window) => window?.close(),
  quit: () => app.quit(),
}

const submenus: Partial<Record<Lowercase<Role>, { label: string; submenu: MenuItemConstructorOptions[] }>> = {
  filemenu: { label: 'File', submenu: [{ role: process.platform === 'darwin' ? 'close' : 'quit' }] },
}

export class MenuItem {
  readonly id: string
  readonly label: string
  readonly type: NonNullable<MenuItemConstructorOptions['type']>
  readonly role: Role | undefined
  readonly accelerator: string | null
  readonly submenu: Menu | undefined
  enabled: boolean
  visible: boolean
  checked: boolean
  private readonly run: MenuItemConstructorOptions['click']

  constructor(options: MenuItemConstructorOptions) {
    const standard = submenus[options.role?.toLowerCase() as Lowercase<Role>]
    const submenu = (options.submenu ?? standard?.submenu) as Template | Menu | undefined
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : submenu
    this.id = options.id ?? ''
    this.label = options.label ?? standard?.label ?? options.role ?? ''
    this.type = options.type ?? (this.submenu ? 'submenu' : 'normal')
    this.role = options.role
    this.accelerator = options.accelerator ?? null
    this.enabled = options.enabled ?? true
    this.visible = options.visible ?? true
    this.checked = options.checked ?? false
    this.run = options.click
  }

  /** Does what happens when the user chooses this entry. */
  click() {
    if (!this.enabled || !this.visible) throw new Error(`The menu entry "${this.label}" can't be chosen`)
    if (this.type === 'checkbox') this.checked = !this.checked
    const window = focused()
    if (this.run) {
      const keys = { triggeredByAccelerator: false }
      return (this.run as unknown as (item: MenuItem, window: unknown, event: unknown) => void)(
        this,
        window,
        keys,
      )
    }
    const act = this.role && roles[this.role.toLowerCase() as Lowercase<Role>]
    if (this.role && !act) throw new Error(`The stand-in shell has no action for the menu role ${this.role}`)
    act?.(window)
  }
}

export class Menu extends EventEmitter {
  readonly items: MenuItem[] = []

  static buildFromTemplate(this: void, template: Template) {
    const menu = new Menu()
    for (const entry of template) menu.append(entry instanceof MenuItem ? entry : new MenuItem(entry))
    return menu
  }

  static setApplicationMenu(this: void, menu: Menu | null) {
    record.applicationMenu = menu
  }

  static getApplicationMenu(this: void) {
    return record.applicationMenu
  }

  append(item: MenuItem) {
    this.items.push(item)
  }

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id)
      if (found) return found
    }
    return null
  }

  popup({ window, callback }: PopupOptions = {}) {
    record.popup?.close()
    this.emit('menu-will-show', createEvent({}))
    record.popup = {
      menu: this,
      window: window?.id ?? null,
      close: () => {
        record.popup = null
        this.emit('menu-will-close', createEvent({}))
        callback?.()
      },
    }
  }

  closePopup() {
    if (record.popup?.menu === this) record.popup.close()
  }
}

completeClass('Menu', Menu)
complete('Menu', Menu)
