import { EventEmitter } from 'node:events'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { createPush } from '../ipc/push'
import type { WindowState } from '../preferences'
import { pageFile } from '../runtime/paths'
import type { RuntimeProfile } from '../runtime/profile'
import { createMainWindowService } from './index'

const place = { x: 40, y: 50, width: 1000, height: 700 }
const display = { workArea: { x: 0, y: 0, width: 1920, height: 1040 } }

/** Emits an event. Returns whether a listener has prevented it. */
function isPrevented(target: EventEmitter, name: string, details = {}, ...args: unknown[]) {
  const preventDefault = vi.fn()
  target.emit(name, { ...details, preventDefault }, ...args)
  return preventDefault.mock.calls.length > 0
}

class FakeWindow extends EventEmitter {
  state = { fullScreen: false, minimized: false, maximized: false }
  bounds = place
  webContents = Object.assign(new EventEmitter(), { setWindowOpenHandler: vi.fn(), toggleDevTools: vi.fn() })
  loadFile = vi.fn()
  loadURL = vi.fn()
  show = vi.fn()
  focus = vi.fn()
  hide = vi.fn()
  destroy = vi.fn()
  setFullScreen = vi.fn()
  maximize = () => void (this.state.maximized = true)
  unmaximize = () => void (this.state.maximized = false)
  setBounds = (bounds: typeof place) => void (this.bounds = bounds)
  isVisible = () => false
  isDestroyed = () => false
  isFullScreen = () => this.state.fullScreen
  isMinimized = () => this.state.minimized
  isMaximized = () => this.state.maximized
  getBounds = () => this.bounds
  getNormalBounds = () => this.bounds
}

interface Options {
  hideToTray?: boolean
  hasTray?: boolean
  saved?: WindowState | null
  profile?: RuntimeProfile
}

function open({ hideToTray = true, hasTray = true, saved = null, profile }: Options = {}) {
  const outside = {
    app: { dock: { hide: vi.fn(), show: vi.fn(), isVisible: vi.fn(() => true) }, focus: vi.fn() },
    shell: { openExternal: vi.fn(async () => {}) },
    dialog: { showMessageBox: vi.fn() },
  }
  const preferences = {
    getPreferences: () => ({ hideToTray }),
    getWindowState: () => saved,
    setWindowState: (next: WindowState | null) => void (saved = next),
    savePending: vi.fn(),
  }
  const screen = { getAllDisplays: () => [display], getPrimaryDisplay: () => display }
  const windows = createMainWindowService({
    electron: { ...outside, screen, BrowserWindow: FakeWindow } as never,
    platform: 'darwin',
    profile: () => profile ?? { kind: 'production', rendererUrl: null },
    preferences: preferences as never,
    tray: { isTrayReady: () => hasTray, showTrayHintOnce: vi.fn() },
    push: createPush(() => true),
    attachEditContextMenu: vi.fn(),
  })
  return { ...outside, windows, preferences, window: windows.createMainWindow() as unknown as FakeWindow }
}

test.each([
  ['with a tray', {}, false, true],
  ['without a tray', { hasTray: false }, false, false],
  ['when the user wants it closed', { hideToTray: false }, false, false],
  ['while the client quits', {}, true, false],
])('closing %s', (_case, options, isQuitting, hides) => {
  const { windows, window, preferences } = open(options)
  if (isQuitting) windows.markQuitting()
  expect([isPrevented(window, 'close'), window.hide.mock.calls.length > 0]).toEqual([hides, hides])
  expect(preferences.savePending).toHaveBeenCalled()
})

test('a full screen is left before the window hides, and the Dock icon goes with it', () => {
  const { window, app } = open()
  window.state.fullScreen = true
  isPrevented(window, 'close')
  expect([window.setFullScreen.mock.calls, window.hide.mock.calls]).toEqual([[[false]], []])
  window.state.fullScreen = false
  window.emit('leave-full-screen')
  expect([window.hide.mock.calls.length, app.dock.hide.mock.calls.length]).toEqual([1, 1])
})

test.each([true, false])('the window is shown; its Dock icon was there: %s', async (isThere) => {
  const { windows, window, app } = open()
  app.dock.isVisible.mockReturnValue(isThere)
  await windows.showMainWindow()
  expect([app.dock.show.mock.calls.length, window.focus.mock.calls.length]).toEqual([isThere ? 0 : 1, 1])
})

test.each([false, true])(
  'hidden while its display goes, it is shown on another; maximised: %s',
  async (maximized) => {
    const { windows, window } = open()
    Object.assign(window, { bounds: { ...place, x: 2000 }, state: { ...window.state, maximized } })
    await windows.showMainWindow()
    expect([window.bounds, window.isMaximized()]).toEqual([{ ...place, x: 460, y: 170 }, maximized])
  },
)

test('it comes back maximised, and neither a full screen nor the task bar is remembered as its place', () => {
  const saved = { bounds: place, maximized: true }
  const { window, preferences } = open({ saved })
  window.emit('ready-to-show')
  expect([window.isMaximized(), window.show.mock.calls.length]).toEqual([true, 1])
  window.bounds = { x: -32000, y: -32000, width: 160, height: 28 }
  for (const away of ['fullScreen', 'minimized']) {
    window.state = { fullScreen: false, minimized: false, maximized: false, [away]: true }
    window.emit('move')
    expect(preferences.getWindowState()).toEqual(saved)
  }
})

test.each([
  ['will-navigate', `${pathToFileURL(pageFile('index.html'))}#/rooms`, true, false, false],
  ['will-navigate', 'https://example.com/', true, true, true],
  ['will-navigate', 'ms-settings:privacy', true, true, false],
  ['will-redirect', 'mailto:help@example.com', true, true, true],
  ['will-redirect', 'https://example.com/', false, false, false],
])('%s to %s (main frame: %s)', (event, url, isMainFrame, isStopped, opensOutside) => {
  const { window, shell } = open()
  expect(isPrevented(window.webContents, event, { url, isMainFrame })).toBe(isStopped)
  expect(shell.openExternal.mock.calls).toEqual(opensOutside ? [[url]] : [])
})

test('no page opens a window', () => {
  const { window, shell } = open()
  const [ask] = window.webContents.setWindowOpenHandler.mock.calls[0]!
  for (const url of ['https://example.com/', 'file:///etc/passwd'])
    expect(ask({ url })).toEqual({ action: 'deny' })
  expect(shell.openExternal.mock.calls).toEqual([['https://example.com/']])
})

test.each([
  [{ control: true }, true],
  [{ meta: true }, true],
  [{ control: true, alt: false }, false],
  [{ control: true, isAutoRepeat: true }, false],
])('Alt, Shift and I with %j toggles the developer tools: %s', (keys, toggles) => {
  const { webContents } = open().window
  const input = { type: 'keyDown', code: 'KeyI', alt: true, shift: true, ...keys }
  expect(isPrevented(webContents, 'before-input-event', {}, input)).toBe(toggles)
  expect(webContents.toggleDevTools).toHaveBeenCalledTimes(Number(toggles))
})

test('pages from the network that fail to load are tried again, or the window goes', async () => {
  const { window, dialog } = open({ profile: { kind: 'wandertuft', rendererUrl: 'https://pages.test' } })
  const fail = (code: number) => window.webContents.emit('did-fail-load', {}, code, 'ERR_FAILED', '', true)
  dialog.showMessageBox.mockResolvedValueOnce({ response: 0 }).mockResolvedValueOnce({ response: 1 })
  fail(-3)
  expect(window.show).not.toHaveBeenCalled()
  fail(-2)
  await vi.waitFor(() => expect(window.loadURL).toHaveBeenCalledTimes(2))
  fail(-2)
  await vi.waitFor(() => expect(window.destroy).toHaveBeenCalled())
  expect(dialog.showMessageBox.mock.calls[0]![1].detail).toBe('https://pages.test\nERR_FAILED')
})
