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
/** Long enough for a breath between two sentences. */
const SILENCE_MS = 1_200

export interface WindowDeps {
  electron: Pick<typeof Electron, 'BrowserWindow' | 'screen' | 'desktopCapturer'>
  platform: NodeJS.Platform
  profile: () => RuntimeProfile
  screenAccess: Pick<ScreenAccess, 'readScreenPermission' | 'probeScreenPermission'>
}

/** What the window asks of the service that owns it, and tells it. */
interface Owner {
  prefs: () => VoiceWidgetPrefs
  /** The ids of the people shown, from the top. */
  rows: () => number[]
  onLoaded: () => void
  /** The tones or the background have changed. */
  onLook: () => void
  onMoved: (place: Electron.Point) => void
  /** Closed by the system, not through `destroy`. */
  onClosed: () => void
}

export type WidgetWindow = ReturnType<typeof createVoiceWidgetWindow>

/** One window of the widget, from its creation to its end. Whether it is transparent can't change in between. */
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
    // On macOS a full-screen game has a desktop of its own, on which only panels show.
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
  /** The shell's error page finishes loading too. */
  let failed = false
  let textTones: TextTones = {}
  let hideTimer: NodeJS.Timeout | undefined
  let stopSampler: (() => void) | undefined

  function samplerTarget() {
    // The capture would show our own background.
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

  /** Without its page the window would be a blank patch above the game that swallows clicks. */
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
    // Switched off before its page was there.
    if (!window.isDestroyed()) console.warn('[voice-widget] 页面打开失败', error)
  })

  return {
    window,
    transparent,
    fitVoiceWidget,
    /** Null until it can take a state. */
    page: () => (loaded ? webContents : null),
    look: () => ({ textTones, hoverBackground: hover.hasBackground() }),

    applyVoiceWidgetVisibility(wanted: 'shown' | 'hidden' | 'hidden-soon') {
      clearTimeout(hideTimer)
      if (wanted === 'hidden') return hide()
      if (!loaded) return
      if (wanted === 'hidden-soon') hideTimer = setTimeout(hide, SILENCE_MS).unref()
      // Never with the focus, which belongs to the game.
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
