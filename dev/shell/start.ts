// Node.js runs this script instead of the shell's binary: `start.mjs [switches] <application folder> [arguments]`.
import { readFileSync } from 'node:fs'
import { open as openInspector } from 'node:inspector'
import nodeModule, { createRequire, register } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { serveDesktop } from './desktop-server'
import * as electron from './electron'
import { isKeyModule, keyModule } from './key-module'
import { isLocked } from './lock'
import { mapHosts } from './net'
import { host, settings } from './settings'
import { refuseWindowsPrograms } from './windows-programs'

const [node, , ...args] = process.argv as [string, string, ...string[]]
const application = path.resolve(args.find((argument) => !argument.startsWith('-')) ?? '.')

/** Lets both `import` and `require` find the stand-in as "electron". Bundled packages use `require`. */
function resolveShell() {
  register('./resolve.mjs', import.meta.url)
  const loader = nodeModule as unknown as { _load(request: string, ...rest: unknown[]): unknown }
  const load = loader._load
  loader._load = (request, ...rest) => {
    if (request === 'electron') return electron
    return isKeyModule(request) ? keyModule : load.call(loader, request, ...rest)
  }
}

function becomeShell() {
  process.argv = [node, ...args]
  const { version } = createRequire(import.meta.url)('../../../node_modules/electron/package.json') as {
    version: string
  }
  const versions = { ...process.versions, electron: version, chrome: '' }
  Object.defineProperty(process, 'versions', { value: versions, enumerable: true })
  Object.defineProperty(process, 'defaultApp', { value: !electron.app.isPackaged })
  Object.defineProperty(process, 'type', { value: 'browser' })
  const resources = settings.installedResources ?? path.join(application, 'resources')
  Object.defineProperty(process, 'resourcesPath', { value: resources })
}

/** Handles uncaught errors as the shell does: it shows a box and continues, or exits if it isn't ready yet. */
function guardErrors() {
  process.on('uncaughtException', (error) => {
    if (process.listenerCount('uncaughtException') > 1) return
    electron.dialog.showErrorBox(
      'A JavaScript error occurred in the main process',
      error.stack ?? String(error),
    )
    if (!electron.app.isReady()) process.exit(1)
  })
  process.on('unhandledRejection', (reason) => {
    if (process.listenerCount('unhandledRejection') === 1)
      console.error('(node) UnhandledPromiseRejectionWarning:', reason)
  })
}

async function run() {
  const { main } = JSON.parse(readFileSync(path.join(application, 'package.json'), 'utf8')) as {
    main: string
  }
  await import(pathToFileURL(path.resolve(application, main)).href)
}

becomeShell()
const inspectPort = electron.app.commandLine.getSwitchValue('inspect')
if (inspectPort) openInspector(Number(inspectPort))
// The browser takes as long to start as this process. If its folder is already known and free, both start in parallel.
const { app } = electron
if (app.commandLine.hasSwitch('user-data-dir') && !isLocked(app.getPath('userData'))) {
  app.startBrowser().catch(() => {})
}
resolveShell()
guardErrors()
if (host !== 'win32') refuseWindowsPrograms()
if (Object.keys(settings.hosts).length > 0) mapHosts()
serveDesktop()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.quit())
// Keeps the process alive until somebody quits the application.
const alive = setInterval(() => {}, 2 ** 30)

run().then(
  () => setImmediate(() => app.becomeReady()),
  (error: unknown) => {
    clearInterval(alive)
    console.error(error)
    process.exit(1)
  },
)
