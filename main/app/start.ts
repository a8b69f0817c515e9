import path from 'node:path'
import * as electron from 'electron'
import { mediaScheme } from '../catalog'
import { createMainErrors, installProcessErrorHandlers } from '../errors'
import { findDeepLink } from '../links'
import { forgetDevelopmentSettings } from '../runtime/development-settings'
import {
  instanceLockData,
  quitsWhenAllWindowsClosed,
  readInstanceLockData,
  resolveRuntimeProfile,
  runtimeAppName,
  type RuntimeProfile,
} from '../runtime/profile'
import { pinUserAgent } from '../session'
import { installQuitPath } from './quit'
import { onAppReady } from './ready'
import { createServices } from './services'
import { isShiftHeldAtLaunch } from './shift-key'

const { app } = electron
const { platform } = process

/** Without a listener, the client would crash when the program that reads its output has closed the pipe. */
function guardStdStreams() {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
}

/** Sets the client's name and the user-data directory. The single-instance lock lies there, so this must come first. */
function takeName({ kind, rendererUrl }: RuntimeProfile) {
  const name = runtimeAppName(kind)
  app.setName(name)
  pinUserAgent(app)
  if (!app.commandLine.hasSwitch('user-data-dir'))
    app.setPath('userData', path.join(app.getPath('appData'), name))
  const pages = rendererUrl ?? 'file://out/renderer'
  console.log(`[client] runtime=${kind} renderer=${pages} userData=${app.getPath('userData')}`)
}

function leaveToRunningClient({ kind }: RuntimeProfile) {
  if (kind !== 'production') {
    console.log('[client] 已有实例在运行，本次启动把渲染地址交给它。')
    console.log('         主进程改动不会生效；要应用请先从托盘退出旧实例，或 Ctrl+C 后重来。')
  }
  app.quit()
}

/** Everything that has to happen before the shell is ready. */
export function startClient() {
  guardStdStreams()
  if (app.isPackaged) forgetDevelopmentSettings(process.env, app.commandLine)
  // Pages' storage is written to the disk after one second, not five. A payment must still be known after a crash.
  app.commandLine.appendSwitch('enable-aggressive-domstorage-flushing')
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
      return electron.net.fetch(url, init)
    },
  })
  installProcessErrorHandlers(process, errors)
  if (!app.requestSingleInstanceLock(instanceLockData(profile))) return leaveToRunningClient(profile)

  const resetBounds = process.argv.includes('--reset-window') || isShiftHeldAtLaunch(platform)
  if (resetBounds) console.log('[client] reset window bounds to defaults')

  const services = createServices(() => profile)
  const { windows, opener, links, tray } = services
  const quitPath = installQuitPath(services)

  /** Called at another start in development. Loads the page from the new page server, as the old one may be gone. */
  function followPageServer(rendererUrl: string) {
    profile = { kind: 'development', rendererUrl }
    const window = windows.getMainWindow()
    if (!window) return
    console.log(`[client] existing development window takes over ${rendererUrl}`)
    void windows.loadPage(window)
  }

  app.on('second-instance', (_event, args, _directory, lockData) => {
    if (quitPath.deferStart(args)) return
    const rendererUrl = profile.kind === 'development' && readInstanceLockData(lockData)
    if (rendererUrl) followPageServer(rendererUrl)
    const resetBounds = args.includes('--reset-window')
    void opener.openMainWindow({ resetBounds })
    if (resetBounds) windows.resetMainWindowBounds()
    links.handleDeepLink(findDeepLink(args))
  })
  app.on('open-url', (event, url) => {
    event.preventDefault()
    if (!quitPath.deferStart([url])) links.handleDeepLink(url)
  })
  app.on('window-all-closed', () => {
    if (!tray.isTrayReady() && quitsWhenAllWindowsClosed(platform, profile.kind)) app.quit()
  })

  app
    .whenReady()
    .then(() => {
      // The power monitor can't be used before the shell is ready.
      electron.powerMonitor.on('shutdown', quitPath.onSystemShutdown)
      return onAppReady(services, { errors, resetBounds, quitPath })
    })
    .catch((error: unknown) => {
      console.error('[client] 初始化失败', error)
      app.quit()
    })
}
