import path from 'node:path'
import * as electron from 'electron'
import { site } from '@vostrala/site'
import { brand, copyrightNotice } from '@vostrala/site/brand'
import { mediaScheme } from '../catalog'
import { createMainErrors, installProcessErrorHandlers } from '../errors'
import { createIpcRegistry } from '../ipc/registry'
import { push } from '../ipc/push'
import { createDeepLinks, findDeepLink, registerUrlSchemeClient } from '../links'
import { installSessionHooks } from '../session'
import { serveChannels } from './channels'
import { createAppMenu } from './menu'
import { clientIcon, clientResources } from './paths'
import {
  instanceLockData,
  quitsWhenAllWindowsClosed,
  readInstanceLockData,
  resolveRuntimeProfile,
  runtimeAppName,
  type RuntimeProfile,
} from './profile'
import { APP_ID, createServices } from './services'
import { isShiftHeldAtLaunch } from './shift-key'
import { createShutdown } from './shutdown'
import { isAppPageUrl } from './url-policy'

const { app, BrowserWindow, net, powerMonitor } = electron
const { platform } = process

/** A closed pipe on the other side of our output must not end the client. */
function guardStdStreams() {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

/** Names the client and with it the user-data directory, in which the lock lies: this comes before the lock. */
function takeName({ kind, rendererUrl }: RuntimeProfile) {
  const name = runtimeAppName(kind)
  app.setName(name)
  if (!app.commandLine.hasSwitch('user-data-dir'))
    app.setPath('userData', path.join(app.getPath('appData'), name))
  const pages = rendererUrl ?? 'file://out/renderer'
  console.log(`[client] runtime=${kind} renderer=${pages} userData=${app.getPath('userData')}`)
}

export function startClient() {
  guardStdStreams()
  let profile = resolveRuntimeProfile({
    isPackaged: app.isPackaged,
    declared: process.env.VSL_CLIENT_RUNTIME,
    buildMode: process.env.VSL_BUILD_MODE,
    rendererUrl: process.env.VSL_RENDERER_URL,
  })
  electron.protocol.registerSchemesAsPrivileged([mediaScheme])
  takeName(profile)
  const errors = createMainErrors({
    fetch: async (url, init) => {
      await app.whenReady()
      return net.fetch(url, init)
    },
  })
  installProcessErrorHandlers(process, errors)

  if (!app.requestSingleInstanceLock(instanceLockData(profile))) {
    if (profile.kind !== 'production') {
      console.log('[client] 已有实例在运行，本次启动把渲染地址交给它。')
      console.log('         主进程改动不会生效；要应用请先从托盘退出旧实例，或 Ctrl+C 后重来。')
    }
    app.quit()
    return
  }
  const resetBounds = process.argv.includes('--reset-window') || isShiftHeldAtLaunch(platform)
  if (resetBounds) console.log('[client] reset window bounds to defaults')

  const services = createServices(() => profile)
  const { windows, tray, preferences, caches, overlays, identity, seat } = services
  const shutdown = createShutdown({
    platform,
    markQuitting: windows.markQuitting,
    flush: [caches.flushChatCache, caches.flushPeopleCache, preferences.flushPreferences],
    release: [
      seat.releaseRoomSeat,
      overlays.shutdown,
      (limitMs) => identity.sendLifecycleReport('exit', limitMs),
    ],
    endOnlineSession: identity.endOnlineSession,
  })

  /** Set once windows may open: before that the session lacks its rules. */
  let setupWindow: ((window: electron.BrowserWindow) => void) | null = null

  function createWindow(options?: { resetBounds: boolean }) {
    if (!setupWindow || windows.isQuitting()) return
    setupWindow(windows.createMainWindow(options))
  }
  /** Whoever asks for the window gets one, also when the last was closed. */
  function openMainWindow() {
    if (windows.getMainWindow()) void windows.showMainWindow()
    else createWindow()
  }
  function openSocial() {
    if (windows.getMainWindow()) void windows.openSocial()
    else createWindow()
  }
  const links = createDeepLinks({
    mainWindow: windows.getMainWindow,
    openMainWindow,
    isStarted: () => setupWindow !== null,
    isAppPage: (url) => isAppPageUrl(profile, url),
  })

  function createTray() {
    const created = tray.createTray({
      resources: clientResources(app.isPackaged),
      kind: profile.kind,
      actions: {
        open: openMainWindow,
        social: openSocial,
        command: async (command) => {
          if (command === 'open-room') await windows.showMainWindow()
          push(windows.getMainWindow()?.webContents, 'tray:command', command)
        },
        quit: () => app.quit(),
      },
    })
    if (!created) console.log('[client] 托盘不可用，关窗口仍然是直接关闭')
  }

  async function onAppReady() {
    app.setName(brand.name)
    if (platform === 'win32') app.setAppUserModelId(APP_ID)
    app.setAboutPanelOptions({
      applicationName: brand.name,
      applicationVersion: app.getVersion(),
      version: '',
      copyright: copyrightNotice(),
    })
    if (platform === 'darwin' && !app.isPackaged) app.dock?.setIcon(clientIcon)
    preferences.applyUpdateChannelSwitch(process.argv, process.env)
    configureErrorReports()
    // Takes a second on some systems, and the page asks for it first of all.
    void services.deviceHash()
    const session = electron.session.defaultSession
    session.protocol.handle(mediaScheme.scheme, services.catalog.media.serveMediaRequest)
    installSessionHooks({
      session,
      profile: () => profile,
      mainWindow: windows.getMainWindow,
      isMatchCaptureArmed: services.capture.isMatchCaptureArmed,
    })
    session.setDisplayMediaRequestHandler(services.capture.matchCaptureRequestHandler)
    const { defaultApp = false, execPath, argv } = process
    registerUrlSchemeClient(app, { isDefaultApp: defaultApp, execPath, argv })

    const registry = createIpcRegistry(electron.ipcMain, {
      windowOf: (contents) => BrowserWindow.fromWebContents(contents),
      mainWindow: windows.getMainWindow,
      voiceWidget: () => null,
      all: () => BrowserWindow.getAllWindows(),
    })
    const menu = createAppMenu({ Menu: electron.Menu, platform, name: brand.name, openSocial })
    const prepareQuit = () => shutdown.run()
    const { notifications } = serveChannels(registry, {
      services,
      errors,
      links,
      menu,
      profile: () => profile,
      prepareQuit,
    })
    const pages = profile.kind === 'development' ? profile.rendererUrl : null
    services.catalog.startCatalogRefresh(new URL('/api/v1', pages ?? site.apiOrigin).href)
    // The page doesn't wait for the helper; the first room does.
    overlays.roomOverlay.initialize().catch((error: unknown) => console.warn('[overlay] 初始化失败', error))

    setupWindow = notifications.setupNotifications
    createWindow({ resetBounds })
    createTray()
    links.handleDeepLink(findDeepLink(process.argv))
  }

  function configureErrorReports() {
    const { deviceId } = preferences.getPreferences()
    errors.configureMainReporter({ version: app.getVersion(), platform, arch: process.arch, deviceId })
    errors.setReportUserSource(() => {
      const login = identity.currentOnlineSession()
      return (
        preferences.getPreferences().accounts.find((account) => account.token === login?.token)?.id ?? null
      )
    })
    errors.setReportSecretSource(() => {
      const now = preferences.getPreferences()
      return [now.token ?? '', ...now.accounts.map((account) => account.token)]
    })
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
    links.handleDeepLink(findDeepLink(args))
  })
  app.on('open-url', (event, url) => {
    event.preventDefault()
    links.handleDeepLink(url)
  })
  app.on('activate', openMainWindow)
  app.on('window-all-closed', () => {
    if (!tray.isTrayReady() && quitsWhenAllWindowsClosed(platform, profile.kind)) app.quit()
  })
  app.on('before-quit', (event) => {
    if (shutdown.isDone()) return tray.destroyTray()
    event.preventDefault()
    // The goodbye to a slow platform takes seconds, and nobody is left to watch them.
    for (const window of BrowserWindow.getAllWindows()) if (!window.isFullScreen()) window.hide()
    void shutdown.run().then(() => app.quit())
  })

  app
    .whenReady()
    .then(() => {
      // The system is going down: there is no time for a second thought, but some for a first.
      const leave = () => void shutdown.run().then(() => app.quit())
      powerMonitor.on('shutdown', leave)
      app.on('browser-window-created', (_created, window) => window.on('session-end', leave))
      return onAppReady()
    })
    .catch((error: unknown) => {
      console.error('[client] 初始化失败', error)
      app.quit()
    })
}
