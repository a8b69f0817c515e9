import * as electron from 'electron'
import { site } from '@vostrala/site'
import { serveAccountCaches } from '../caches'
import { serveMatchCapture } from '../capture/match-capture'
import { serveCatalog } from '../catalog'
import { createSenderLimit, sanitizeDiagnosticEvent } from '../diagnostics/page-events'
import { createVoiceTrace } from '../diagnostics/voice-trace'
import { watchWindowsAndPower } from '../diagnostics/window-events'
import { serveErrorReports, type MainErrors } from '../errors'
import { serveGames } from '../games'
import { serveOnlineIdentity } from '../identity'
import { createImageOperations, serveImages } from '../images'
import { serveAppChannels } from '../ipc/app-channels'
import { serveDiagnosticsChannels, serveStewardChannels } from '../ipc/diagnostics-channels'
import { serveOverlayChannels } from '../ipc/overlay-channels'
import { servePreferenceChannels } from '../ipc/preference-channels'
import type { IpcRegistry } from '../ipc/registry'
import { serveWindowChannels } from '../ipc/window-channels'
import { createClipboardCodes, serveLinks } from '../links'
import type { DeepLinks } from '../links/deep-links'
import { createNotifications, serveNotificationCards, serveNotifications } from '../notifications'
import { createCheckoutWindows, createPanelWindows, serveCheckout, servePanels } from '../panels'
import { servePopupMenu, serveTray } from '../tray'
import { createUpdater, loadUpdaterLibrary, serveUpdates } from '../updates'
import { serveScreenPermission } from '../voice/screen-permission'
import { serveVoiceKeys, serveVoiceWidget } from '../voice/later'
import { appInfo } from './app-info'
import type { createAppMenu } from './menu'
import type { RuntimeProfile } from './profile'
import type { Services } from './services'

interface Deps {
  services: Services
  errors: MainErrors
  links: DeepLinks
  menu: ReturnType<typeof createAppMenu>
  profile: () => RuntimeProfile
  prepareQuit: () => Promise<void>
}

const { app, BrowserWindow, powerMonitor } = electron
const { platform, arch } = process
const openExternal = (url: string) => electron.shell.openExternal(url)

/** Opens every channel between the pages and this process. The shell has to be ready. */
export function serveChannels(registry: IpcRegistry, deps: Deps) {
  const { services, errors, links, menu } = deps
  const { windows, tray, preferences, identity, overlays, helper, seat } = services
  const mainWindow = windows.getMainWindow

  const notifications = createNotifications({
    electron,
    platform,
    profile: deps.profile,
    preferences,
    mainWindow,
    openSocial: (navigation) => void windows.openSocial(navigation),
  })
  const panels = createPanelWindows({ electron, mainWindow })
  const checkout = createCheckoutWindows({ electron, mainWindow, openDeepLink: links.openDeepLink })
  const updater = createUpdater({
    platform,
    arch,
    version: app.getVersion(),
    apiOrigin: site.apiOrigin,
    isSupported:
      app.isPackaged && (platform === 'win32' || (platform === 'darwin' && helper.isDeveloperIdSigned())),
    load: () => loadUpdaterLibrary(platform),
    settings: () => {
      const { updateChannel, deviceId } = preferences.getPreferences()
      return { channel: updateChannel, deviceId }
    },
    isQuitting: windows.isQuitting,
    prepareQuit: deps.prepareQuit,
    onState: (state) => registry.broadcast('update:state-changed', state),
  })

  serveVoiceKeys(registry)
  serveVoiceWidget(registry)
  serveScreenPermission(registry, {
    platform,
    systemPreferences: electron.systemPreferences,
    desktopCapturer: electron.desktopCapturer,
    openExternal,
  })
  serveDiagnosticsChannels(registry, { services: services.diagnostics, repairs: services.repairs })
  serveStewardChannels(registry, services.diagnostics)
  serveDiagnosticEvents(registry, services)
  serveErrorReports(registry, errors)
  serveAppChannels(registry, {
    platform,
    info: () => appInfo(services),
    quit: () => app.quit(),
    openExternal,
    systemPreferences: electron.systemPreferences,
    openSocial: (navigation) => void windows.openSocial(navigation),
  })
  servePanels(registry, panels)
  serveCheckout(registry, checkout)
  serveMatchCapture(registry, services.capture)
  serveOnlineIdentity(registry, identity, () => {
    panels.closePanelWindows()
    checkout.closeAllCheckoutWindows()
    notifications.resetNotifications()
  })
  serveCatalog(registry, services.catalog)
  servePreferenceChannels(registry, preferences, (patch) => {
    if (patch.notifications || patch.theme) notifications.applyNotificationPrefs()
  })
  serveGames(registry, services.games)
  serveAccountCaches(registry, services.caches)
  serveNotifications(registry, notifications)
  serveNotificationCards(registry, notifications)
  serveImages(registry, createImageOperations({ electron }))
  servePopupMenu(registry, electron.Menu)
  serveLinks(registry, links, createClipboardCodes(electron.clipboard))
  serveOverlayChannels(registry, {
    roomOverlay: overlays.roomOverlay,
    repairs: services.repairs,
    isNetworkTestBusy: services.isNetworkTestBusy,
    onlineSession: identity.currentOnlineSession,
    reinstallUrl: (result) => (app.isPackaged && platform === 'win32' ? helper.reinstallUrl(result) : null),
    openExternal,
  })
  serveUpdates(registry, updater)
  serveWindowChannels(registry, platform)
  serveTray(registry, {
    tray(state) {
      tray.setTrayState(state)
      seat.setTrayRoomId(state.room?.id)
    },
    shell(state) {
      menu.updateAppMenu(state)
      tray.setTrayShellState(state)
    },
  })
  powerMonitor.on('resume', () => registry.broadcast('app:system-resumed'))
  return { notifications }
}

/** What the voice layer, the pages and the machine tell for a later diagnosis. */
function serveDiagnosticEvents(registry: IpcRegistry, { overlays }: Services) {
  const { roomOverlay } = overlays
  const limit = createSenderLimit()
  registry.on('app:diagnostic-event', {
    from: 'window',
    read: (event) => [event as never],
    run: ([event], { contents }) => {
      if (!limit.admits(contents.id)) return
      const clean = sanitizeDiagnosticEvent(event)
      if (clean) roomOverlay.diagnosticEvent(clean.kind, clean.fields)
    },
  })
  const note = (kind: string, fields: Record<string, unknown>) => roomOverlay.diagnosticEvent(kind, fields)
  watchWindowsAndPower({ app, windows: () => BrowserWindow.getAllWindows(), power: powerMonitor }, note)

  const isShared = platform !== 'win32'
  const folder = isShared ? '/tmp' : app.getPath('temp')
  const voiceTrace = createVoiceTrace({ folder, isShared, pid: process.pid })
  voiceTrace.start()
  registry.on('app:voice-trace', {
    from: 'window',
    read: (record) => [record as never],
    run: ([record]) => voiceTrace.record(record),
  })
}
