/*
 * Offers editing commands on a right click: the full set in an editable field, only copying for
 * selected text elsewhere, and no menu otherwise. The entries rely on Electron's roles, which
 * carry out the commands, so there are no click handlers.
 */
import type { BrowserWindow, ContextMenuParams, Menu, MenuItemConstructorOptions } from 'electron'

type Target = Pick<ContextMenuParams, 'isEditable' | 'selectionText' | 'editFlags'>

function editContextMenuItems(target: Target): MenuItemConstructorOptions[] {
  const { isEditable, selectionText, editFlags: can } = target
  if (isEditable) {
    // Commands that aren't possible at the moment stay visible but disabled, so the menu keeps its
    // shape.
    return [
      { role: 'undo', label: '撤销', enabled: can.canUndo },
      { role: 'redo', label: '重做', enabled: can.canRedo },
      { type: 'separator' },
      { role: 'cut', label: '剪切', enabled: can.canCut },
      { role: 'copy', label: '复制', enabled: can.canCopy },
      { role: 'paste', label: '粘贴', enabled: can.canPaste },
      { type: 'separator' },
      { role: 'selectAll', label: '全选', enabled: can.canSelectAll },
    ]
  }
  // A selection of blanks, such as " \n", trims to nothing and gives no entries.
  return selectionText.trim() ? [{ role: 'copy', label: '复制' }] : []
}

/** Adds a context menu to text fields and to selected text, because the shell has none. */
export function attachEditContextMenu(menus: Pick<typeof Menu, 'buildFromTemplate'>, window: BrowserWindow) {
  window.webContents.on('context-menu', (_event, target) => {
    const items = editContextMenuItems(target)
    if (items.length > 0) menus.buildFromTemplate(items).popup({ window })
  })
}
