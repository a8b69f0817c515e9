import { site } from '@vostrala/site'
import { brand, copyrightNotice } from '@vostrala/site/brand'
import * as electron from 'electron'
import { mediaScheme } from '../catalog'
import type { MainErrors } from '../errors'
import { createIpcRegistry } from '../ipc/registry'
import { findDeepLink, registerUrlSchemeClient } from '../links'
import { APP_ID } from '../runtime/app-id'
import { clientIcon, clientResources } from '../runtime/paths'
import type { RuntimeKind } from '../runtime/profile'
import { installSessionHooks } from '../session'
import { serveChannels } from './channels'
import { installAppMenu } from './menu'
import type { QuitPath } from './quit'
import type { Services } from './services'

const { app, BrowserWindow } = electron
const { platform, arch } = process

function introduceClient(kind: RuntimeKind) {
  const isSecondEdition = kind === 'wandertuft'
  app.setName(isSecondEdition ? `${brand.name}Wandertuft` : brand.name)
  if (platform === 'win32') app.setAppUserModelId(isSecondEdition ? `${APP_ID}.wandertuft` : APP_ID)
  app.setAboutPanelOptions({
    applicationName: app.getName(),
    applicationVersion: app.getVersion(),
    version: '',
    copyright: copyrightNotice(),
  })
  if (platform === 'darwin' && !app.isPackaged) app.dock?.setIcon(clientIcon)
}

function setSessionRules({ profile, catalog, windows, capture }: Services) {
  const session = electron.session.defaultSession
  session.protocol.handle(mediaScheme.scheme, catalog.media.serveMediaRequest)
  installSessionHooks({
    session,
    profile,
    mainWindow: windows.getMainWindow,
    isMatchCaptureArmed: capture.isMatchCaptureArmed,
  })
  session.setDisplayMediaRequestHandler(capture.matchCaptureRequestHandler)
}

function configureErrorReports(errors: MainErrors, { preferences, identity }: Services) {
  const { deviceId } = preferences.getPreferences()
  errors.configureMainReporter({ version: app.getVersion(), platform, arch, deviceId })
  errors.setReportUserSource(() => {
    const token = identity.signedInSession()?.token
    return preferences.getPreferences().accounts.find((account) => account.token === token)?.id ?? null
  })
  errors.setReportSecretSource(preferences.accountTokens)
}

function createTray({ profile, tray, windows, opener, push }: Services) {
  const created = tray.createTray({
    resources: clientResources(app.isPackaged),
    kind: profile().kind,
    actions: {
      open: opener.openMainWindow,
      social: opener.openSocial,
      command: async (command) => {
        if (command === 'open-room') await opener.openMainWindow()
        push(windows.getMainWindow()?.webContents, 'tray:command', command)
      },
      quit: () => app.quit(),
    },
  })
  if (!created) console.log('[client] 托盘不可用，关窗口仍然是直接关闭')
}

interface Launch {
  errors: MainErrors
  resetBounds: boolean
  quitPath: QuitPath
}

/** Called when the shell is ready. Opens the first window. The preferences must not be read before this. */
export async function onAppReady(services: Services, { errors, resetBounds, quitPath }: Launch) {
  const { preferences, windows, opener, voiceWidget, identity } = services
  const { kind, rendererUrl } = services.profile()
  const { defaultApp = false, execPath, argv, env } = process

  introduceClient(kind)
  preferences.applyUpdateChannelSwitch(argv, env)
  setSessionRules(services)
  registerUrlSchemeClient(app, { isDefaultApp: defaultApp, execPath })
  configureErrorReports(errors, services)

  const registry = createIpcRegistry(electron.ipcMain, {
    windowOf: (contents) => BrowserWindow.fromWebContents(contents),
    mainWindow: windows.getMainWindow,
    voiceWidget: voiceWidget.getWindow,
    all: () => BrowserWindow.getAllWindows(),
    isAppPage: services.isAppPage,
    push: services.push,
  })
  const menu = installAppMenu({
    Menu: electron.Menu,
    platform,
    name: app.getName(),
    openSocial: () => void opener.openSocial(),
  })
  const { notifications } = serveChannels(registry, { services, errors, menu, quitPath })

  // In development, API requests go to the page server, which forwards them to the platform.
  const apiHost = (kind === 'development' && rendererUrl) || site.apiOrigin
  services.catalog.startCatalogRefresh(new URL('/api/v1', apiHost).href)
  void identity.sendLifecycleReport('launch')

  // In development, the start fails without the helper. Other clients start anyway: only a room needs the helper.
  const helperReady = services.overlays.roomOverlay.initialize()
  if (kind === 'development') await helperReady
  else helperReady.catch((error: unknown) => console.warn('[overlay] 初始化失败', error))

  opener.start(
    (window) => {
      voiceWidget.initVoiceWidget(window)
      notifications.setupNotifications(window)
    },
    { resetBounds },
  )
  createTray(services)
  services.links.handleDeepLink(findDeepLink(argv))
  // On macOS, a second start of the client emits this event.
  app.on('activate', () => {
    if (!quitPath.deferStart()) void opener.openMainWindow()
  })
  // Computing the hash takes seconds on some systems. It begins now, because the page will soon ask for the hash.
  void services.getDeviceHash()
}
