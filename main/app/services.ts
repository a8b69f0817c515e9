import { spawn } from 'node:child_process'
import { release } from 'node:os'
import { site } from '@vostrala/site'
import * as electron from 'electron'
import { createAccountCaches } from '../caches'
import { createMatchCapture, matchCaptureAudioSupported } from '../capture'
import { createCatalog } from '../catalog'
import { createGameLauncher } from '../games'
import { createHelperService } from '../helper'
import { createDeviceHash, createOnlineIdentity } from '../identity'
import { createPush } from '../ipc/push'
import { createDeepLinks } from '../links'
import { createOverlays, overlayInfo } from '../overlay'
import { createKeychain, createPreferencesStore } from '../preferences'
import { APP_ID } from '../runtime/app-id'
import { clientResources } from '../runtime/paths'
import type { RuntimeProfile } from '../runtime/profile'
import { isAppPageUrl } from '../runtime/url-policy'
import { runProcess } from '../system/process-runner'
import { attachEditContextMenu, createTrayService } from '../tray'
import { createScreenAccess, createVoiceWidget } from '../voice'
import { createMainWindowOpener, createMainWindowService } from '../window'
import { createRoomSeat } from './room-seat'

const { app, net } = electron
const { platform, arch } = process

export type Services = ReturnType<typeof createServices>

/** Creates all services that live as long as the process. None of them does anything before it is called. */
export function createServices(profile: () => RuntimeProfile) {
  const directory = () => app.getPath('userData')
  const fetch = (url: string, init?: RequestInit) => net.fetch(url, init)
  const version = app.getVersion()
  const isAppPage = (url: string) => isAppPageUrl(profile(), url)
  const push = createPush(isAppPage)

  const caches = createAccountCaches({ directory })
  const preferences = createPreferencesStore({
    directory,
    keychain: createKeychain(electron.safeStorage),
    onAccountsSaved: caches.pruneAccountCaches,
  })
  const tray = createTrayService({ electron, platform, preferences })
  const windows = createMainWindowService({
    electron,
    platform,
    profile,
    preferences,
    tray,
    push,
    attachEditContextMenu: (window) => attachEditContextMenu(electron.Menu, window),
  })
  const opener = createMainWindowOpener(windows)
  const links = createDeepLinks({
    mainWindow: windows.getMainWindow,
    openMainWindow: opener.openMainWindow,
    isStarted: opener.isStarted,
    isAppPage,
    push,
  })

  const helper = createHelperService({
    kind: profile().kind,
    platform,
    arch,
    env: process.env,
    version,
    appId: APP_ID,
    clientResources: clientResources(app.isPackaged),
    userData: directory(),
    apiOrigin: site.apiOrigin,
    fetch,
  })
  const overlays = createOverlays({
    host: helper.helperManager,
    resourceDir: helper.resourceDir,
    platform,
    canRestoreComponents: helper.canRestoreComponents,
    withMock: process.env.VOSTRALA_OVERLAY_MOCK === '1',
  })
  helper.traces.setTraceAttemptSource(overlays.attemptId)

  const getDeviceHash = createDeviceHash({ platform, runOptionalProbe: helper.probes.runOptionalProbe })
  const identity = createOnlineIdentity({
    apiOrigin: site.apiOrigin,
    version,
    platform,
    arch,
    preferences,
    getDeviceHash,
    fetch,
  })
  const catalog = createCatalog({ directory, fetch })
  const audioSupported = matchCaptureAudioSupported(platform, release())
  const screenAccess = createScreenAccess({
    platform,
    systemPreferences: electron.systemPreferences,
    desktopCapturer: electron.desktopCapturer,
    openExternal: (url) => electron.shell.openExternal(url),
  })

  return {
    profile,
    isAppPage,
    push,
    caches,
    preferences,
    tray,
    windows,
    opener,
    links,
    screenAccess,
    voiceWidget: createVoiceWidget({
      electron,
      platform,
      profile,
      screenAccess,
      preferences,
      push,
      isQuitting: windows.isQuitting,
    }),
    helper,
    overlays,
    overlayInfo: () =>
      overlayInfo({
        host: helper.helperManager,
        resourceDir: helper.resourceDir,
        platform,
        run: runProcess,
        recordProbeFailure: helper.probes.recordProbeFailure,
      }),
    getDeviceHash,
    identity,
    catalog,
    games: createGameLauncher({ electron, platform, spawn, catalog, preferences }),
    capture: createMatchCapture({
      desktopCapturer: electron.desktopCapturer,
      mainWindow: windows.getMainWindow,
      audioSupported,
    }),
    matchCaptureAudio: audioSupported,
    seat: createRoomSeat({ apiOrigin: site.apiOrigin, session: identity.currentOnlineSession, fetch }),
  }
}
