/*
 * Keeps the voice widget's window in step with the preferences and with the latest update from the
 * main window. Both lead to `present`, which fits the window, pushes a new state to its page and
 * decides whether it is visible. The window, the update and the revision are shared by all the
 * functions here. `initVoiceWidget` has to run for a main window first, because the widget asks
 * that window for its data once loaded.
 */
import type { BrowserWindow } from 'electron'
import type { VoiceWidgetPrefs, VoiceWidgetState, VoiceWidgetUpdate } from '../../../bridge'
import type { Push } from '../../ipc/push'
import type { PreferencesStore } from '../../preferences'
import { voiceWidgetBounds, voiceWidgetHeight } from './layout'
import { createToggleGesture } from './toggle-gesture'
import { createVoiceWidgetWindow, type WidgetWindow, type WindowDeps } from './window'

interface Deps extends WindowDeps {
  preferences: Pick<
    PreferencesStore,
    'getPreferences' | 'savePreferences' | 'savePending' | 'getVoiceWidgetPosition' | 'setVoiceWidgetPosition'
  >
  push: Push
  isQuitting: () => boolean
}

const NO_ROOM: VoiceWidgetUpdate = { people: [], connected: false, roomJoined: false }

export type VoiceWidget = ReturnType<typeof createVoiceWidget>

/** The small window above the game that shows who of the team speaks. The main window's page says what it shows. */
export function createVoiceWidget(deps: Deps) {
  const { preferences, electron, push } = deps
  const gesture = createToggleGesture()
  let mainWindow: BrowserWindow | null = null
  let widget: WidgetWindow | null = null
  // Null until the main window's page has sent an update, which the snapshot shows as
  // `sourceReady: false`.
  let source: VoiceWidgetUpdate | null = null
  let revision = 0

  const prefs = () => preferences.getPreferences().voiceWidget
  // With `hideWhenSilent`, one speaker among three people gives one row. The window's height
  // follows from this count.
  const rows = () =>
    (source?.people ?? [])
      .filter(({ speaking }) => speaking || !prefs().hideWhenSilent)
      .map(({ userId }) => userId)

  function voiceWidgetSnapshot(): VoiceWidgetState {
    const { hideWhenSilent, transparent } = prefs()
    return {
      ...(source ?? NO_ROOM),
      ...(widget?.look() ?? { textTones: {}, hoverBackground: false }),
      revision,
      sourceReady: source !== null,
      hideWhenSilent,
      transparent,
      theme: preferences.getPreferences().theme,
    }
  }

  function pushVoiceWidgetState() {
    // Raised before the snapshot is taken, so each pushed state carries a higher number than the
    // one before.
    revision++
    push(widget?.page(), 'voice-widget:state', voiceWidgetSnapshot())
  }

  function present() {
    widget?.fitVoiceWidget()
    pushVoiceWidgetState()
    const isSilent = prefs().hideWhenSilent && rows().length === 0
    const isIdle = !source?.roomJoined || deps.isQuitting()
    // Idle wins over silent: outside a room or during a quit the widget is hidden at once, while
    // silence in a room gives `hidden-soon`.
    widget?.applyVoiceWidgetVisibility(isIdle ? 'hidden' : isSilent ? 'hidden-soon' : 'shown')
  }

  function onClosed() {
    widget = null
    gesture.restart(false)
    // A client that quits closes every window. This must not switch the widget off, as a close by the user does.
    if (prefs().enabled && !deps.isQuitting())
      preferences.savePreferences({ voiceWidget: { ...prefs(), enabled: false } })
    preferences.savePending()
  }

  function openVoiceWidget() {
    const place = preferences.getVoiceWidgetPosition()
    const bounds = voiceWidgetBounds(electron.screen, place, voiceWidgetHeight(rows().length))
    // An open window is kept, and `bounds` then goes unused. Only a new window starts at the saved
    // place.
    widget ??= createVoiceWidgetWindow(deps, bounds, {
      prefs,
      rows,
      onLoaded() {
        // The main window may have sent its last update long ago, so it is asked for one; until
        // that arrives, `present` works with what is known.
        push(mainWindow?.webContents, 'voice-widget:request')
        present()
      },
      onLook: pushVoiceWidgetState,
      onMoved: preferences.setVoiceWidgetPosition,
      onClosed,
    })
    // Set on each call, since `clickThrough` can change while the window stays open. `forward`
    // still lets mouse moves reach the page.
    widget.window.setIgnoreMouseEvents(prefs().clickThrough, { forward: true })
  }

  function destroyVoiceWidget() {
    const ending = widget
    if (!ending) return
    // Cleared before `destroy`, so that code running during it already finds no widget.
    widget = null
    ending.destroy()
    preferences.savePending()
  }

  /** Forgets the saved place when the toggle gesture is complete. The widget is closed then and needn't be moved. */
  function resetVoiceWidgetPosition() {
    preferences.setVoiceWidgetPosition(null)
    preferences.savePending()
  }

  return {
    getWindow: () => widget?.window ?? null,
    voiceWidgetSnapshot,
    /** Called after a change of the theme. */
    pushVoiceWidgetState,

    /** Called with each new main window. The widget closes together with that window. */
    initVoiceWidget(window: BrowserWindow) {
      mainWindow = window
      gesture.restart(prefs().enabled)
      window.once('closed', () => {
        // The people and the room belonged to the closed window's page. A new main window must
        // start without them.
        mainWindow = source = null
        destroyVoiceWidget()
        revision++
      })
      if (prefs().enabled) openVoiceWidget()
    },

    applyVoiceWidgetPrefs({ enabled, transparent }: VoiceWidgetPrefs) {
      // Counted for every call, also when the widget is switched off, because the gesture consists
      // of such changes.
      const callsHome = gesture.countWidgetToggle(enabled)
      // A change of `transparent` needs a new window, so the old one is destroyed here and
      // `openVoiceWidget` creates the next.
      if (!enabled || widget?.transparent !== transparent) destroyVoiceWidget()
      if (callsHome) resetVoiceWidgetPosition()
      if (!enabled) return
      openVoiceWidget()
      present()
    },

    applyVoiceWidgetUpdate(update: VoiceWidgetUpdate) {
      source = update
      present()
    },
  }
}
