import type { App, BrowserWindow, Dialog, Screen, Shell } from 'electron'
import type { SocialNavigation } from '../../bridge'
import type { Push } from '../ipc/push'
import { readWindowState, type PreferencesStore } from '../preferences'
import { bridgeScript, pageFile } from '../runtime/paths'
import type { RuntimeProfile } from '../runtime/profile'
import { centredBounds, isWithinReach, restoreWindowBounds } from './bounds'
import { recoverFromCrashes } from './crash-recovery'
import { guardNavigation } from './navigation-guard'

const DEFAULT_SIZE = { width: 1400, height: 760 }
const MINIMUM_SIZE = { width: 380, height: 560 }
const ABORTED = -3

interface Deps {
  electron: {
    app: Pick<App, 'dock' | 'focus'>
    BrowserWindow: typeof BrowserWindow
    screen: Pick<Screen, 'getAllDisplays' | 'getPrimaryDisplay'>
    shell: Pick<Shell, 'openExternal'>
    dialog: Pick<Dialog, 'showMessageBox'>
  }
  platform: NodeJS.Platform
  profile: () => RuntimeProfile
  preferences: PreferencesStore
  tray: { isTrayReady: () => boolean; showTrayHintOnce: () => void }
  push: Push
  attachEditContextMenu: (window: BrowserWindow) => void
}

const mainWindowCloseAction = (quitting: boolean, hideToTray: boolean, trayReady: boolean) =>
  quitting || !trayReady || !hideToTray ? 'destroy' : 'hide'

export type MainWindowService = ReturnType<typeof createMainWindowService>

export function createMainWindowService(deps: Deps) {
  const { electron, platform, profile, preferences, tray, push } = deps
  const { app, screen } = electron
  let current: BrowserWindow | null = null
  let quitting = false

  const getMainWindow = () => (current && !current.isDestroyed() ? current : null)

  /** Runs an operation, after the window has left full screen if necessary: it can't be hidden or moved there. */
  function afterFullScreen(window: BrowserWindow, run: () => void) {
    if (!window.isFullScreen()) return run()
    window.once('leave-full-screen', () => afterFullScreen(window, run))
    window.setFullScreen(false)
  }

  function windowState(window: BrowserWindow) {
    const held = preferences.getWindowState()
    if (window.isDestroyed() || window.isFullScreen() || window.isMinimized()) return held
    return readWindowState({ bounds: window.getNormalBounds(), maximized: window.isMaximized() }) ?? held
  }

  function trackState(window: BrowserWindow) {
    const remember = () => preferences.setWindowState(windowState(window))
    window.on('resize', remember)
    window.on('move', remember)
    window.on('maximize', remember)
    window.on('unmaximize', remember)
    window.on('leave-full-screen', remember)
    window.on('close', () => {
      remember()
      preferences.savePending()
    })
  }

  function hideMainWindowToTray(window: BrowserWindow) {
    afterFullScreen(window, () => {
      window.hide()
      if (platform === 'darwin') app.dock?.hide()
      tray.showTrayHintOnce()
    })
  }

  async function loadPage(window: BrowserWindow) {
    const { rendererUrl } = profile()
    try {
      if (rendererUrl) await window.loadURL(rendererUrl)
      else await window.loadFile(pageFile('index.html'))
    } catch (error) {
      // The load also fails if the window is closed meanwhile. This is no error.
      if (!window.isDestroyed()) console.warn('[client] 主窗口页面加载失败', error)
    }
  }

  /** The second edition loads its pages from the network. If that fails, shows the window and offers another try. */
  function offerRetry(window: BrowserWindow) {
    window.webContents.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
      const { kind, rendererUrl } = profile()
      if (kind !== 'wandertuft' || !isMainFrame || code === ABORTED || window.isDestroyed()) return
      window.show()
      const box = {
        type: 'error' as const,
        title: '絮行草页面加载失败',
        message: '无法加载内部线上资源，请检查网络后重试。',
        detail: `${rendererUrl}\n${description}`,
        buttons: ['重试', '关闭'],
        defaultId: 0,
        cancelId: 1,
      }
      void electron.dialog.showMessageBox(window, box).then(({ response }) => {
        if (window.isDestroyed()) return
        if (response === 0) void loadPage(window)
        else window.destroy()
      })
    })
  }

  function tellVisibility(window: BrowserWindow) {
    let isShown = true
    const tell = () => push(window.webContents, 'window:visibility', isShown)
    function change(now: boolean) {
      isShown = now
      tell()
    }
    window.on('show', () => change(true))
    window.on('hide', () => change(false))
    // A new page assumes that it is visible. If it is loaded in a hidden window, as after a crash, it must be told.
    window.webContents.on('did-finish-load', () => isShown || tell())
  }

  function createMainWindow({ resetBounds = false } = {}): BrowserWindow {
    if (resetBounds) {
      preferences.setWindowState(null)
      preferences.savePending()
    }
    const restored = restoreWindowBounds(
      preferences.getWindowState(),
      screen.getAllDisplays(),
      screen.getPrimaryDisplay(),
      DEFAULT_SIZE,
      MINIMUM_SIZE,
    )
    const window = new electron.BrowserWindow({
      ...restored.bounds,
      minWidth: MINIMUM_SIZE.width,
      minHeight: MINIMUM_SIZE.height,
      show: false,
      backgroundColor: '#090e18',
      autoHideMenuBar: true,
      titleBarStyle: platform === 'darwin' ? 'hiddenInset' : platform === 'win32' ? 'hidden' : 'default',
      webPreferences: {
        preload: bridgeScript('main-window'),
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        webSecurity: true,
        backgroundThrottling: false,
      },
    })
    current = window

    window.webContents.on('before-input-event', (event, input) => {
      const isDevTools = input.type === 'keyDown' && !input.isAutoRepeat && input.code === 'KeyI'
      if (!isDevTools || !input.alt || !input.shift || !(input.control || input.meta)) return
      event.preventDefault()
      window.webContents.toggleDevTools()
    })
    window.once('ready-to-show', () => {
      if (quitting) return
      if (restored.maximized) window.maximize()
      window.show()
    })
    trackState(window)
    window.on('maximize', () => push(window.webContents, 'window:maximized-changed', true))
    window.on('unmaximize', () => push(window.webContents, 'window:maximized-changed', false))
    tellVisibility(window)
    window.on('close', (event) => {
      const { hideToTray } = preferences.getPreferences()
      if (mainWindowCloseAction(quitting, hideToTray, tray.isTrayReady()) === 'destroy') return
      event.preventDefault()
      hideMainWindowToTray(window)
    })
    window.on('closed', () => {
      if (current === window) current = null
    })
    guardNavigation(window.webContents, electron.shell, profile)
    deps.attachEditContextMenu(window)
    offerRetry(window)
    recoverFromCrashes(window, {
      dialog: electron.dialog,
      isQuitting: () => quitting,
      load: () => void loadPage(window),
      show: () => void showMainWindow(),
    })
    void loadPage(window)
    return window
  }

  /** Moves a hidden window back to a display. When a display is unplugged, the system only moves visible windows. */
  function bringWithinReach(window: BrowserWindow) {
    // A full-screen window on another desktop isn't visible either. It may seem out of reach, but must not be moved.
    if (window.isVisible() || window.isFullScreen()) return
    if (isWithinReach(window.getBounds(), screen.getAllDisplays())) return
    const isMaximized = window.isMaximized()
    if (isMaximized) window.unmaximize()
    window.setBounds(centredBounds(window.getNormalBounds(), screen.getPrimaryDisplay(), MINIMUM_SIZE))
    if (isMaximized) window.maximize()
  }

  async function showMainWindow() {
    const window = getMainWindow()
    if (!window || quitting) return
    // If the Dock icon is already there, showing it again would take the keyboard from the window for a moment.
    if (platform === 'darwin' && !app.dock?.isVisible()) await app.dock?.show()
    if (window.isDestroyed()) return
    if (window.isMinimized()) window.restore()
    bringWithinReach(window)
    window.show()
    window.focus()
    if (platform === 'darwin') app.focus({ steal: true })
  }

  return {
    createMainWindow,
    getMainWindow,
    showMainWindow,
    loadPage,

    async openSocial(navigation: SocialNavigation = {}) {
      if (!getMainWindow()) return
      await showMainWindow()
      push(getMainWindow()?.webContents, 'social:navigate', navigation)
    },

    resetMainWindowBounds() {
      const window = getMainWindow()
      if (!window) return
      afterFullScreen(window, () => {
        if (window.isMaximized()) window.unmaximize()
        if (window.isMinimized()) window.restore()
        window.setBounds(centredBounds(DEFAULT_SIZE, screen.getPrimaryDisplay(), MINIMUM_SIZE))
        preferences.setWindowState(windowState(window))
        preferences.savePending()
      })
    },

    /** Called at quit. From now on, windows close instead of hiding, and no window is shown. */
    markQuitting: () => void (quitting = true),
    isQuitting: () => quitting,
  }
}
