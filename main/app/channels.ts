/*
 * Builds the notification, panel, checkout and updater services and registers their channels,
 * along with those of the services in `deps`, on a single registry. Requests of the pages arrive
 * through that registry, and news goes out through its `push` and `broadcastToWindows`. Reactions
 * that cross several services are wired here, too: signing out closes windows and settles network
 * tests, and a changed preference reaches the voice widget and the notifications. The
 * notifications and the diagnostics go back to the caller.
 */
import { site } from '@vostrala/site'
import * as electron from 'electron'
import { serveAccountCaches } from '../caches'
import { serveMatchCapture } from '../capture'
import { serveCatalog } from '../catalog'
import { settleNetworkTests } from '../diagnostics'
import { serveErrorReports, type MainErrors } from '../errors'
import { serveGames } from '../games'
import { serveOnlineIdentity } from '../identity'
import { createImageOperations, registerImageIpc } from '../images'
import type { IpcRegistry } from '../ipc/registry'
import { createClipboardCodes, serveLinks } from '../links'
import { createNotifications, serveNotificationCards, serveNotifications } from '../notifications'
import { createCheckoutWindows, createPanelWindows, serveCheckout, servePanels } from '../panels'
import { servePreferenceChannels } from '../preferences'
import { clientResources } from '../runtime/paths'
import { registerPopupMenuIpc, serveTray } from '../tray'
import { createUpdater, loadUpdaterLibrary, serveUpdates } from '../updates'
import {
  createKeyStateReader,
  registerVoiceKeyHandlers,
  serveScreenPermission,
  serveVoiceWidget,
} from '../voice'
import { serveWindowChannels } from '../window'
import { serveAppChannels } from './app-channels'
import { appInfo } from './app-info'
import { serveDiagnostics } from './diagnostics'
import type { AppMenu } from './menu'
import { serveOverlayChannels } from './overlay-channels'
import type { QuitPath } from './quit'
import type { Services } from './services'

interface Deps {
  services: Services
  errors: MainErrors
  menu: AppMenu
  quitPath: Pick<QuitPath, 'prepareInstall' | 'onInstallFailed' | 'onInstallUnwanted'>
}

/** How long signing out waits for a running network test to stop its network, in milliseconds. */
const NETWORK_TEST_MS = 2_000

const { app, powerMonitor } = electron
const { platform, arch } = process
const openExternal = (url: string) => electron.shell.openExternal(url)

/** Serves all channels between the pages and this process. The shell must be ready. */
export function serveChannels(registry: IpcRegistry, deps: Deps) {
  const { services, errors, menu, quitPath } = deps
  const { windows, links, voiceWidget, tray, preferences, identity, overlays, helper, seat } = services
  // This is the getter and not a window, so its receivers can ask for the main window at the time
  // of use. It is called detached from `windows`, so it must work without `this`.
  const mainWindow = windows.getMainWindow

  const notifications = createNotifications({
    electron,
    platform,
    profile: services.profile,
    preferences,
    mainWindow,
    push: registry.push,
    openSocial: (navigation) => void windows.openSocial(navigation),
  })
  const panels = createPanelWindows({ electron, mainWindow })
  const checkout = createCheckoutWindows({ electron, mainWindow, openDeepLink: links.openDeepLink })
  // Updates count as supported only in a packaged client, and there on Windows, or on macOS if the
  // helper reports a Developer ID signature. A packaged client on Linux gets false. The answer is
  // worked out once, here.
  const updater = createUpdater({
    platform,
    arch,
    version: app.getVersion(),
    apiOrigin: site.apiOrigin,
    isSupported:
      app.isPackaged && (platform === 'win32' || (platform === 'darwin' && helper.isDeveloperIdSigned())),
    load: () => loadUpdaterLibrary(platform),
    // Reads the preferences at each call, so that a changed update channel is seen without a new
    // updater.
    settings: () => {
      const { updateChannel, deviceId } = preferences.getPreferences()
      return { channel: updateChannel, deviceId }
    },
    isQuitting: windows.isQuitting,
    prepareInstall: quitPath.prepareInstall,
    onInstallFailed: quitPath.onInstallFailed,
    onState: (state) => registry.broadcastToWindows('update:state-changed', state),
  })
  // The updater needs functions of `quitPath`, and `quitPath` needs one of the updater, so this
  // one is handed over afterwards. Until then, a quit that must not install calls an empty
  // function instead.
  quitPath.onInstallUnwanted(updater.postponeInstall)

  const reader = createKeyStateReader({ platform, resources: clientResources(app.isPackaged) })
  registerVoiceKeyHandlers(registry, { platform, reader, app, powerMonitor, openExternal })
  const diagnostics = serveDiagnostics(registry, services)
  serveVoiceWidget(registry, voiceWidget)
  serveScreenPermission(registry, services.screenAccess)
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
  serveOnlineIdentity(registry, identity, {
    signedIn: diagnostics.signedIn,
    // The windows and services are dealt with before the network tests, so their cleanup doesn't
    // depend on that wait. The promise is returned so that the caller can wait for the tests.
    signedOut() {
      panels.closePanelWindows()
      checkout.closeAllCheckoutWindows()
      notifications.resetNotifications()
      diagnostics.stewardRepair.signedOut()
      return settleNetworkTests(NETWORK_TEST_MS)
    },
  })
  serveCatalog(registry, services.catalog)
  // `patch` decides what must react, and `merged` supplies the resulting values. A patch with only
  // `theme` pushes the widget's state and applies the notification preferences again, but doesn't
  // call `applyVoiceWidgetPrefs`.
  servePreferenceChannels(registry, preferences, (patch, merged) => {
    if (patch.voiceWidget) voiceWidget.applyVoiceWidgetPrefs(merged.voiceWidget)
    if (patch.theme) voiceWidget.pushVoiceWidgetState()
    if (patch.notifications || patch.theme) notifications.applyNotificationPrefs()
  })
  serveGames(registry, services.games)
  serveAccountCaches(registry, services.caches)
  serveNotifications(registry, notifications)
  serveNotificationCards(registry, notifications)
  registerImageIpc(registry, createImageOperations({ electron }))
  registerPopupMenuIpc(registry, electron.Menu)
  serveLinks(registry, links, createClipboardCodes(electron.clipboard))
  serveOverlayChannels(registry, {
    roomOverlay: overlays.roomOverlay,
    diagnostics,
    isQuitting: windows.isQuitting,
    onlineSession: identity.currentOnlineSession,
    // Elsewhere than in a packaged client on Windows this is null, and then a helper repair opens
    // no browser.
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
  powerMonitor.on('resume', () => registry.broadcastToWindows('app:system-resumed'))
  return { notifications, diagnostics }
}
