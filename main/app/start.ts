import path from 'node:path'
import * as electron from 'electron'
import { brand, copyrightNotice } from '@vostrala/site/brand'
import { servePreferenceChannels } from '../ipc/preference-channels'
import { createIpcRegistry } from '../ipc/registry'
import { serveWindowChannels } from '../ipc/window-channels'
import { createKeychain, createPreferencesStore } from '../preferences'
import { createMainWindowService } from '../window'
import { createAppMenu } from './menu'
import {
  instanceLockData,
  quitsWhenAllWindowsClosed,
  readInstanceLockData,
  resolveRuntimeProfile,
  runtimeAppName,
  type RuntimeProfile,
} from './profile'
import { createShutdown } from './shutdown'

const { app, BrowserWindow } = electron
const APP_ID = 'com.vostrala.client'

/** A closed pipe on the other side of our output must not end the client. */
function guardStdStreams() {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

export function startClient() {
  guardStdStreams()
  let profile: RuntimeProfile = resolveRuntimeProfile({
    isPackaged: app.isPackaged,
    declared: process.env.VSL_CLIENT_RUNTIME,
    buildMode: process.env.VSL_BUILD_MODE,
    rendererUrl: process.env.VSL_RENDERER_URL,
  })

  // The name decides the user-data directory, and the lock lies in there: this has to come first.
  const name = runtimeAppName(profile.kind)
  app.setName(name)
  if (!app.commandLine.hasSwitch('user-data-dir'))
    app.setPath('userData', path.join(app.getPath('appData'), name))
  const pages = profile.rendererUrl ?? 'file://out/renderer'
  console.log(`[client] runtime=${profile.kind} renderer=${pages} userData=${app.getPath('userData')}`)

  if (!app.requestSingleInstanceLock(instanceLockData(profile))) {
    if (profile.kind !== 'production') {
      console.log('[client] 已有实例在运行，本次启动把渲染地址交给它。')
      console.log('         主进程改动不会生效；要应用请先从托盘退出旧实例，或 Ctrl+C 后重来。')
    }
    app.quit()
    return
  }
  const resetBounds = process.argv.includes('--reset-window')
  if (resetBounds) console.log('[client] reset window bounds to defaults')

  const preferences = createPreferencesStore({
    directory: () => app.getPath('userData'),
    keychain: createKeychain(electron.safeStorage),
    onAccountsSaved: () => {},
  })
  const windows = createMainWindowService({
    electron,
    platform: process.platform,
    profile: () => profile,
    preferences,
    tray: { isTrayReady: () => false, showTrayHintOnce: () => {} },
    attachEditContextMenu: () => {},
  })
  const shutdown = createShutdown({
    platform: process.platform,
    markQuitting: windows.markQuitting,
    flush: [preferences.flushPreferences],
    release: [],
    farewell: [],
  })

  /** Whoever asks for the window gets one, also when the last was closed. */
  function openMainWindow() {
    if (windows.getMainWindow()) void windows.showMainWindow()
    else windows.createMainWindow()
  }

  async function onAppReady() {
    app.setName(brand.name)
    if (process.platform === 'win32') app.setAppUserModelId(APP_ID)
    app.setAboutPanelOptions({
      applicationName: brand.name,
      applicationVersion: app.getVersion(),
      version: '',
      copyright: copyrightNotice(),
    })
    preferences.applyUpdateChannelSwitch(process.argv, process.env)
    const registry = createIpcRegistry(electron.ipcMain, {
      windowOf: (contents) => BrowserWindow.fromWebContents(contents),
      mainWindow: windows.getMainWindow,
      voiceWidget: () => null,
      all: () => BrowserWindow.getAllWindows(),
    })
    serveWindowChannels(registry, process.platform)
    servePreferenceChannels(registry, preferences, () => {})
    createAppMenu({
      Menu: electron.Menu,
      platform: process.platform,
      name: brand.name,
      openSocial: () => void windows.openSocial(),
    })
    windows.createMainWindow({ resetBounds })
  }

  app.on('second-instance', (_event, args, _directory, lockData) => {
    const rendererUrl = profile.kind === 'development' ? readInstanceLockData(lockData) : null
    const window = windows.getMainWindow()
    if (rendererUrl && window) {
      profile = { kind: 'development', rendererUrl }
      console.log(`[client] existing development window takes over ${rendererUrl}`)
      void windows.loadPage(window)
    }
    openMainWindow()
    if (args.includes('--reset-window')) windows.resetMainWindowBounds()
  })
  app.on('activate', openMainWindow)
  app.on('window-all-closed', () => {
    if (quitsWhenAllWindowsClosed(process.platform, profile.kind)) app.quit()
  })
  app.on('before-quit', (event) => {
    if (shutdown.isDone()) return
    event.preventDefault()
    void shutdown.run().then(() => app.quit())
  })

  app
    .whenReady()
    .then(onAppReady)
    .catch((error: unknown) => {
      console.error('[client] 初始化失败', error)
      app.quit()
    })
}
