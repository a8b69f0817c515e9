import type { BrowserWindow, Menu, MenuItemConstructorOptions } from 'electron'
import type { PopupMenuItem } from '../../bridge'
import { isRecord, isText } from '../ipc/read'
import type { IpcRegistry } from '../ipc/registry'
import { menuLabel } from './menu-label'

const MOST_ITEMS = 16
const LONGEST_TEXT = 40
/** A closed menu waits this long for a choice, because the system may report the choice late. */
const CHOICE_DELAY = 100

type MenuBuilder = Pick<typeof Menu, 'buildFromTemplate'>

function readItem(item: unknown): PopupMenuItem | null {
  if (!isRecord(item)) return null
  const { type, id, label, enabled } = item
  if (type === 'separator') return { type }
  if (!isText(id) || id === '' || id.length > LONGEST_TEXT) return null
  if (!isText(label) || label.trim() === '' || label.length > LONGEST_TEXT) return null
  return { id, label, enabled: enabled !== false }
}

/** Reads the menu that a page wants to show. Null if any part is invalid: no menu is shown with missing items. */
function validatePopupMenu(payload: unknown): PopupMenuItem[] | null {
  if (!Array.isArray(payload) || payload.length === 0 || payload.length > MOST_ITEMS) return null
  const items = payload.map(readItem)
  return items.includes(null) ? null : (items as PopupMenuItem[])
}

/** The id of the chosen item, or null when the menu closes without a choice. */
function choose(menus: MenuBuilder, window: BrowserWindow, items: PopupMenuItem[]): Promise<string | null> {
  return new Promise((resolve) => {
    const template = items.map((item): MenuItemConstructorOptions => {
      if ('type' in item) return item
      return { label: menuLabel(item.label), enabled: item.enabled, click: () => resolve(item.id) }
    })
    menus.buildFromTemplate(template).popup({
      window,
      callback: () => setTimeout(() => resolve(null), CHOICE_DELAY),
    })
  })
}

export function registerPopupMenuIpc(registry: IpcRegistry, menus: MenuBuilder) {
  registry.handle('app:popup-menu', {
    from: 'window',
    otherwise: () => null,
    read: (items) => [validatePopupMenu(items) ?? []],
    run: ([items], { window }) => (window && items.length > 0 ? choose(menus, window, items) : null),
  })
}
