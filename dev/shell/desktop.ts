import { setTimeout as pause } from 'node:timers/promises'
import type { Display, Point, Rectangle } from 'electron'
import { app } from './app'
import { baseWindows } from './base-window'
import type { BrowserWindow } from './browser-window'
import { clipboard } from './clipboard'
import { createEvent } from './events'
import type { Menu, MenuItem } from './menu'
import { NativeImage } from './native-image'
import { record, type OpenDialog } from './record'
import { createDisplay, screen } from './screen'
import { powerMonitor } from './system'
import { windows } from './windows'

export type MenuPlace = 'application' | 'tray' | 'popup'

export interface MenuEntry {
  label: string
  type: MenuItem['type']
  enabled: boolean
  checked: boolean
  submenu: MenuEntry[]
}

const describeMenu = (menu: Menu | null | undefined): MenuEntry[] =>
  (menu?.items ?? [])
    .filter(({ visible }) => visible)
    .map(({ label, type, enabled, checked, submenu }) => ({
      label,
      type,
      enabled,
      checked,
      submenu: describeMenu(submenu),
    }))

const describeWindow = (window: BrowserWindow) => ({
  id: window.id,
  title: window.getTitle(),
  url: window.webContents.getURL(),
  bounds: window.getBounds(),
  isVisible: window.isVisible(),
  isFocused: window.isFocused(),
  isMinimized: window.isMinimized(),
  isMaximized: window.isMaximized(),
  isFullScreen: window.isFullScreen(),
  hasDevTools: window.webContents.isDevToolsOpened(),
  ...window.looks,
})

const describeDialog = ({ kind, title, message, detail, buttons, path, parent }: OpenDialog) => ({
  kind,
  title,
  message,
  detail,
  buttons,
  path,
  parent,
})

/**
 * Waits until `find` returns something, because on a busy machine things may appear seconds late. After 30 s, throws an
 * error that names `what`.
 */
async function appears<T>(what: string, find: () => T | null | undefined): Promise<T> {
  for (const end = Date.now() + 30_000; Date.now() < end; await pause(10)) {
    const found = find()
    if (found) return found
  }
  throw new Error(`${what} did not appear within 30 s`)
}

const menuAt = (place: MenuPlace) =>
  ({ application: record.applicationMenu, tray: record.tray?.menu, popup: record.popup?.menu })[place]

function findEntry(menu: Menu | null | undefined, [label, ...rest]: string[]): MenuItem | undefined {
  const entry = menu?.items.find((item) => item.label === label && item.visible)
  return rest.length > 0 ? findEntry(entry?.submenu, rest) : entry
}

const windowAt = (id: number) => {
  const window = windows.get(id)
  if (!window) throw new Error(`There is no window ${id}`)
  return window
}

function tellEveryWindow(event: 'query-session-end' | 'session-end') {
  for (const window of [...windows.values(), ...baseWindows])
    window.emit(event, createEvent({ reasons: ['shutdown'] }))
}

/**
 * The desktop around the client: what a user sees outside the client's pages, and what the user or the system does
 * there. Methods that need a menu entry, dialog or notification wait for it. Menu entries are given by their labels,
 * from the top level down.
 */
export const desktop = {
  windows: () => [...windows.values()].map(describeWindow),
  tray: () => record.tray && { toolTip: record.tray.toolTip, menu: describeMenu(record.tray.menu) },
  menu: (place: MenuPlace) => describeMenu(menuAt(place)),
  notifications: () => record.notifications.map(({ title, body, silent }) => ({ title, body, silent })),
  dialogs: () => record.dialogs.map(describeDialog),
  /** Links and files that went to other programs, oldest first. */
  opened: () => [...record.opened],
  clipboardText: () => clipboard.readText(),
  async clipboardImage() {
    const item = (await clipboard.read()).find(({ types }) => types.includes('image/png'))
    if (!item) return null
    const bytes = Buffer.from(await ((await item.getType('image/png')) as Blob).arrayBuffer())
    return NativeImage.createFromBuffer(bytes).getSize()
  },
  /** Returns a folder of the client by the shell's name for it, such as "userData" or "downloads". */
  folder: (name: string) => app.getPath(name),

  async chooseMenu(place: MenuPlace, ...labels: string[]) {
    const entry = await appears(`The menu entry ${labels.join(' > ')}`, () =>
      findEntry(menuAt(place), labels),
    )
    // The menu is closed before its entry acts, as on Windows.
    if (place === 'popup') record.popup?.close()
    entry.click()
  },
  async dismissPopup() {
    const popup = await appears('A popup menu', () => record.popup)
    popup.close()
  },
  clickTray(button: 'click' | 'right-click' | 'double-click' = 'click') {
    const keys = { altKey: false, shiftKey: false, ctrlKey: false, metaKey: false }
    if (!record.tray) throw new Error('There is no tray icon')
    record.tray.emit(button, createEvent(keys), record.trayBounds, record.cursor)
  },
  async clickNotification(title: string) {
    const notification = await appears(`The notification "${title}"`, () =>
      record.notifications.find((shown) => shown.title === title),
    )
    notification.emit('click', createEvent({}))
  },
  /** Answers the oldest open dialog with a button's label or with one or more paths. Null cancels the dialog. */
  async answerDialog(answer: string | string[] | null) {
    const dialog = await appears('A dialog', () => record.dialogs[0])
    if (dialog.kind === 'message' && answer !== null && !dialog.buttons.includes(answer as string)) {
      throw new Error(`The dialog has no button ${String(answer)}, only ${dialog.buttons.join(', ')}`)
    }
    dialog.answer(answer)
  },

  closeWindow: (id: number) => windowAt(id).close(),
  dragWindow: (id: number, to: Point) => windowAt(id).drag(to),
  resizeWindow: (id: number, bounds: Partial<Rectangle>) => windowAt(id).setBounds(bounds),
  focusWindow: (id: number) => windowAt(id).focus(),
  /** The user turns to another program. */
  blurWindow: (id: number) => windowAt(id).blur(),

  setDisplays(displays: { bounds: Rectangle; workArea?: Rectangle }[]) {
    screen.change(
      displays.map(({ bounds, workArea }, index): Display => createDisplay(index + 1, bounds, workArea)),
    )
  },
  setCursor: (point: Point) => void (record.cursor = point),
  setClipboardText: (text: string) => clipboard.writeText(text),
  setKeychain: (available: boolean) => void (record.keychainAvailable = available),
  setNotificationsSupported: (supported: boolean) => void (record.notificationsSupported = supported),
  setMediaAccess: (kind: keyof typeof record.mediaAccess, access: (typeof record.mediaAccess)['screen']) =>
    void (record.mediaAccess[kind] = access),
  /** Presses or releases a key, whichever program has the focus. `code` is the system's virtual key code. */
  holdKey: (code: number, isDown: boolean) => void record.heldKeys[isDown ? 'add' : 'delete'](code),
  holdMouseButton: (button: number, isDown: boolean) =>
    void record.heldButtons[isDown ? 'add' : 'delete'](button),
  setKeyAccess: (isGranted: boolean) => void (record.canReadKeys = isGranted),
  /** Sets the program that the system names for links of a scheme, such as "steam". */
  setSchemeOwner: (scheme: string, program: string) => void record.schemeOwners.set(scheme, program),
  schemeCommand: (scheme: string) => record.schemeCommands.get(scheme) ?? null,
  setIdleSeconds: (seconds: number) => void (record.idleSeconds = seconds),

  power: (event: 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen' | 'on-ac' | 'on-battery') =>
    void powerMonitor.emit(event),
  /** Announces that the system is shutting down: on Windows to each window, elsewhere to the application. */
  shutDown() {
    if (process.platform !== 'win32') return void powerMonitor.emit('shutdown', createEvent({}))
    tellEveryWindow('query-session-end')
  },
  /** Ends the Windows session. The process is killed as soon as the handlers return, so this call gets no reply. */
  endSession() {
    tellEveryWindow('session-end')
    process.kill(process.pid, 'SIGKILL')
  },
  activate: () =>
    void app.emit(
      'activate',
      createEvent({}),
      [...windows.values()].some((window) => window.isVisible()),
    ),
  openUrl: (url: string) => void app.emit('open-url', createEvent({}), url),
  /** Reports that a page hangs or works again, as the shell does. */
  pageHangs: (id: number, hangs: boolean) =>
    void windowAt(id).webContents.emit(hangs ? 'unresponsive' : 'responsive'),
  crashPage: (id: number) => windowAt(id).webContents.forcefullyCrashRenderer(),
  quit: () => app.quitFromOutside(),
  /** Runs the source text of a function in the main process, to find out what only the client itself knows. */
  async evaluate(source: string, arg: unknown): Promise<unknown> {
    const electron = await import('./electron')
    // Some compilers insert calls of `__name` into functions, so the text needs a definition of it.
    const body = `const __name = (run) => run\nreturn (${source})(electron, arg)`
    return (new Function('electron', 'arg', body) as (...args: unknown[]) => unknown)(electron, arg)
  },

  /** Where Playwright and other programs reach the pages. */
  debugAddress: async () => (await app.startBrowser()).endpoint(),
}

export type Desktop = typeof desktop
