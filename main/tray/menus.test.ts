/*
 * Opens popup menus and the edit menu through the helpers of `dev/shell` and checks their entries
 * and answers. Popup menus are requested over `app:popup-menu`, the edit menu by emitting
 * `context-menu`. Time is faked because the answer to a closed menu depends on how much of it has
 * passed.
 */
import { EventEmitter } from 'node:events'
import { Menu } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { desktop } from '../../dev/shell/desktop'
import { record } from '../../dev/shell/record'
import { registryWithPages } from '../ipc/pages.fixture'
import { attachEditContextMenu, registerPopupMenuIpc } from './index'

let popup: (items: unknown) => Promise<unknown>

beforeEach(() => {
  vi.useFakeTimers()
  const { registry, ask } = registryWithPages()
  registerPopupMenuIpc(registry, Menu)
  popup = (items) => ask('app:popup-menu', items)
})
afterEach(() => void vi.useRealTimers())

const item = { id: 'kick', label: '移出房间' }

test('a choice that is reported after the menu has closed still counts', async () => {
  const chosen = popup([item, { type: 'separator' }, { id: 'ban', label: '拉黑', enabled: false }])
  expect(desktop.menu('popup').map(({ label, enabled }) => [label, enabled])).toEqual([
    ['移出房间', true],
    ['', true],
    ['拉黑', false],
  ])
  const { menu } = record.popup!
  await desktop.dismissPopup()
  // The click comes 50 ms after the closing and must still win. The next test moves on by 100 ms,
  // and by then the answer is null.
  await vi.advanceTimersByTimeAsync(50)
  menu.items[0]!.click()
  expect(await chosen).toBe('kick')
})

test('a menu that is closed without a choice answers nothing', async () => {
  const chosen = popup([item])
  await desktop.dismissPopup()
  await vi.advanceTimersByTimeAsync(100)
  expect(await chosen).toBeNull()
})

// One bad entry spoils the whole menu: in the row without an id, the first entry is valid, yet
// nothing is shown.
test.each([
  ['no list', item],
  ['nothing in it', []],
  ['too many entries', Array(17).fill(item)],
  ['an entry without an id', [item, { id: '', label: '甲' }]],
  ['an entry that is blank', [{ id: 'a', label: '  ' }]],
  ['an entry that is too long', [{ id: 'a', label: '长'.repeat(41) }]],
])('a menu with %s is not shown', async (_case, items) => {
  // No time is advanced here, so a refusal has to be answered without waiting.
  expect(await popup(items)).toBeNull()
  expect(desktop.menu('popup')).toEqual([])
})

/**
 * The other flags may be missing, since only the labels are compared.
 */
const editFlags = { canUndo: true, canPaste: true }

test.each([
  [
    'a field',
    { isEditable: true, selectionText: '', editFlags },
    ['撤销', '重做', '', '剪切', '复制', '粘贴', '', '全选'],
  ],
  ['a chosen word', { isEditable: false, selectionText: '你好', editFlags }, ['复制']],
  ['chosen blanks', { isEditable: false, selectionText: ' \n', editFlags }, []],
])('the edit menu of %s', (_case, target, labels) => {
  // An emitter is enough of a window, because `attachEditContextMenu` only listens on
  // `webContents` and hands the window on to `popup`.
  const webContents = new EventEmitter()
  attachEditContextMenu(Menu, { webContents } as never)
  webContents.emit('context-menu', {}, target)
  expect(desktop.menu('popup').map(({ label }) => label)).toEqual(labels)
  if (labels.length > 0) void desktop.dismissPopup()
})
