import type * as Electron from 'electron'
import type { VoiceWidgetPrefs } from '../../../bridge'
import { bridgeScript, pageFile } from '../../runtime/paths'
import type { RuntimeProfile } from '../../runtime/profile'
import type { ScreenAccess } from '../screen-permission'
import { createHover } from './hover'
import { fitInto, MIN_SIZE, voiceWidgetHeight } from './layout'
import { sampleVoiceWidgetTextTones } from './sampler'
import type { TextTones } from './text-tones'

const PAGE = 'voice-widget.html'
/** The window stays for this long after the last word, so that it doesn't vanish between two sentences. */
const SILENCE_MS = 1_200

export interface WindowDeps {
  electron: Pick<typeof Electron, 'BrowserWindow' | 'screen' | 'desktopCapturer'>
  platform: NodeJS.Platform
  profile: () => RuntimeProfile
  screenAccess: Pick<ScreenAccess, 'readScreenPermission' | 'probeScreenPermission'>
}

/** The service that owns the window. The window reads its state there and reports events to it. */
interface Owner {
  prefs: () => VoiceWidgetPrefs
  /** The ids of the people shown, from the top. */
  rows: () => number[]
  onLoaded: () => void
  /** The tones or the background have changed. */
  onLook: () => void
  onMoved: (place: Electron.Point) => void
  /** The user or the system has closed the window, not `destroy`. */
  onClosed: () => void
}

export type WidgetWindow = ReturnType<typeof createVoiceWidgetWindow>

/** Creates a window for the widget. A window can't become transparent later, so that needs a new one. */
export function createVoiceWidgetWindow(deps: WindowDeps, bounds: Electron.Rectangle, owner: Owner) {
  const { BrowserWindow, screen, desktopCapturer } = deps.electron
  const { readScreenPermission, probeScreenPermission } = deps.screenAccess
  const { transparent } = owner.prefs()
  const isMac = deps.platform === 'darwin'
  const window = new BrowserWindow({
    ...bounds,
    minWidth: MIN_SIZE.width,
    minHeight: MIN_SIZE.height,
    show: false,
    frame: false,
    resizable: false,
    enableLargerThanScreen: true,
    alwaysOnTop: true,
    skipTaskbar: true,
    autoHideMenuBar: true,
    transparent,
    backgroundColor: transparent ? '#00000000' : '#101725',
    hasShadow: !transparent,
    // On macOS, a full-screen game has its own desktop, and only windows of the type `panel` appear there.
    ...(isMac && { type: 'panel' }),
    webPreferences: {
      preload: bridgeScript('voice-widget'),
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
    },
  })
  if (isMac)
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true })
  const { webContents } = window
  const hover = createHover({ window, screen, prefs: owner.prefs, onBackground: owner.onLook })
  let loaded = false
  /** True after a failed load. The shell then loads an error page, which must not count as the widget's page. */
  let failed = false
  let textTones: TextTones = {}
  let hideTimer: NodeJS.Timeout | undefined
  let stopSampler: (() => void) | undefined

  function samplerTarget() {
    // Nothing is measured now, because the capture would contain the widget's own background.
    if (hover.hasBackground()) return null
    const rowKeys = owner.rows().map(String)
    return { bounds: window.getBounds(), rowKeys: rowKeys.length ? rowKeys : ['empty'] }
  }

  function takeTones(tones: TextTones) {
    textTones = tones
    owner.onLook()
  }

  function watchSurroundings() {
    if (!window.isVisible()) return
    hover.watchVoiceWidgetHover()
    const machine = { screen, desktopCapturer, readScreenPermission }
    if (transparent) stopSampler ??= sampleVoiceWidgetTextTones(samplerTarget, takeTones, machine)
  }

  function rest() {
    clearTimeout(hideTimer)
    hover.stop()
    stopSampler?.()
    stopSampler = undefined
  }

  function hide() {
    window.hide()
    rest()
  }

  function fitVoiceWidget() {
    const now = window.getBounds()
    const next = fitInto(screen.getDisplayMatching(now).workArea, now, voiceWidgetHeight(owner.rows().length))
    if ((['x', 'y', 'width', 'height'] as const).some((side) => next[side] !== now[side]))
      window.setBounds(next)
  }

  function savePlace() {
    const { x, y } = window.getBounds()
    owner.onMoved({ x, y })
  }

  function unload() {
    loaded = failed = false
    rest()
  }

  /** Hides the window if its page is gone. Otherwise it would be a blank area above the game that catches clicks. */
  function withdraw() {
    if (window.isDestroyed()) return
    loaded = false
    failed = true
    hide()
  }

  function onClosed() {
    unload()
    owner.onClosed()
  }

  webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  webContents.on('will-navigate', (event) => event.preventDefault())
  webContents.on('did-start-loading', unload)
  webContents.on('did-finish-load', () => {
    if (failed) return
    loaded = true
    if (transparent) void probeScreenPermission(false)
    owner.onLoaded()
  })
  webContents.on('render-process-gone', withdraw)
  webContents.on('did-fail-load', (_event, code, description, url) => {
    withdraw()
    console.warn('[voice-widget] 页面加载失败', code, description, url)
  })
  window.on('will-move', hover.holdBackground)
  window.on('move', () => {
    savePlace()
    if (hover.hasBackground()) hover.holdBackground()
  })
  window.on('resize', savePlace)
  window.on('closed', onClosed)

  const { rendererUrl } = deps.profile()
  const loading = rendererUrl
    ? window.loadURL(new URL(PAGE, rendererUrl).href)
    : window.loadFile(pageFile(PAGE))
  loading.catch((error: unknown) => {
    // The load also fails if the widget is switched off meanwhile. This is no error.
    if (!window.isDestroyed()) console.warn('[voice-widget] 页面打开失败', error)
  })

  return {
    window,
    transparent,
    fitVoiceWidget,
    /** The page, or null until it is loaded and can receive states. */
    page: () => (loaded ? webContents : null),
    look: () => ({ textTones, hoverBackground: hover.hasBackground() }),

    applyVoiceWidgetVisibility(wanted: 'shown' | 'hidden' | 'hidden-soon') {
      clearTimeout(hideTimer)
      if (wanted === 'hidden') return hide()
      if (!loaded) return
      if (wanted === 'hidden-soon') hideTimer = setTimeout(hide, SILENCE_MS).unref()
      // `show` would take the focus away from the game.
      else if (!window.isVisible()) window.showInactive()
      watchSurroundings()
    },

    destroy() {
      window.off('closed', onClosed)
      unload()
      savePlace()
      window.destroy()
    },
  }
}
