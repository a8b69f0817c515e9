import { EventEmitter } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { url as inspectorAddress } from 'node:inspector'
import path from 'node:path'
import type { AboutPanelOptionsOptions, App as ElectronApp } from 'electron'
import { baseWindows } from './base-window'
import { launchBrowser, type Browser } from './browser'
import { commandLine } from './command-line'
import { dock } from './dock'
import { createEvent, prevented } from './events'
import { takeLock } from './lock'
import { processMetrics } from './metrics'
import { complete } from './missing'
import { ensureFolder, standardPath } from './paths'
import { record } from './record'
import { settings } from './settings'
import { defaultUserAgent } from './user-agent'
import { windows } from './windows'

type Supported = Pick<
  ElectronApp,
  | 'quit'
  | 'exit'
  | 'relaunch'
  | 'isReady'
  | 'whenReady'
  | 'focus'
  | 'getName'
  | 'setName'
  | 'getVersion'
  | 'getAppPath'
  | 'getPath'
  | 'setPath'
  | 'getLocale'
  | 'getSystemLocale'
  | 'requestSingleInstanceLock'
  | 'hasSingleInstanceLock'
  | 'releaseSingleInstanceLock'
  | 'setAsDefaultProtocolClient'
  | 'isDefaultProtocolClient'
  | 'getApplicationNameForProtocol'
  | 'setAboutPanelOptions'
  | 'setAppUserModelId'
  | 'getAppMetrics'
  | 'isPackaged'
  | 'name'
  | 'userAgentFallback'
>

/** Asks the launcher to start the application again, with these arguments, when this process has ended. */
export interface Relaunch {
  relaunch: string[]
}

/** The last message to the launcher from a client that can be debugged. The launcher then kills this process. */
export interface Farewell {
  exitCode: number
}

function readPackage(folder: string) {
  const file = path.join(folder, 'package.json')
  if (!existsSync(file)) return {}
  return JSON.parse(readFileSync(file, 'utf8')) as { name?: string; productName?: string; version?: string }
}

class App extends EventEmitter implements Supported {
  readonly isPackaged = settings.installedResources !== undefined
  readonly commandLine = commandLine
  readonly dock = process.platform === 'darwin' ? dock : undefined
  name: string
  private readonly version: string
  private readonly folders = new Map<string, string>()
  private userAgent = ''
  private readyState = false
  private readonly ready = new Promise<void>((resolve) => this.once('ready', () => resolve()))
  private phase: 'running' | 'quitting' | 'gone' = 'running'
  private releaseLock: (() => void) | null = null
  private browser: Promise<Browser> | undefined

  /** The application's folder, in which the launcher starts the process. */
  private readonly folder = process.cwd()

  constructor() {
    super()
    const facts = readPackage(this.folder)
    this.name = facts.productName ?? facts.name ?? 'Electron'
    this.version = facts.version ?? '0.0.0'
  }

  /** Called once the application's main script has run. */
  becomeReady() {
    if (this.phase !== 'running') return
    this.readyState = true
    this.startBrowser().catch(() => {})
    this.emit('will-finish-launching')
    this.emit('ready', createEvent({}), {})
  }

  isReady = () => this.readyState
  whenReady = () => this.ready

  /** Starts the one browser that shows all windows. Its data lies in the user-data folder as set at the first call. */
  startBrowser(): Promise<Browser> {
    // A second start of the application has quit by now. It must open no browser in the folder of the first start.
    if (this.phase === 'gone') return Promise.reject(new Error('The application has quit'))
    if (this.browser) return this.browser
    this.browser = launchBrowser(path.join(ensureFolder(this.getPath('userData')), 'Browser'))
    this.browser
      .then((browser) => {
        if (settings.build) Object.assign(process.versions, { chrome: browser.version })
        return browser.ended
      })
      .then(
        (how) => this.fail(`The browser that shows the windows has ended with ${how}`),
        (error: Error) => this.fail(error.message),
      )
    return this.browser
  }

  /** Ends the application, which can't show anything without its browser. */
  private fail(reason: string) {
    if (this.phase === 'gone') return
    console.error(`[shell] ${reason}`)
    this.end(1)
  }

  quit() {
    if (this.phase === 'running' && !prevented(this, 'before-quit')) this.closeWindows()
  }

  /**
   * Quits as Cmd+Q does, without a call from a script. The shell then runs all microtasks before it checks whether a
   * `before-quit` listener has refused. If a microtask has called `quit` meanwhile, the refusal stops that quit too.
   */
  async quitFromOutside() {
    if (this.phase !== 'running') return
    const isRefused = prevented(this, 'before-quit')
    // This waits until all microtasks have run. If `nextTick` were called directly, it might not wait for them.
    await new Promise((resolve) => queueMicrotask(() => process.nextTick(resolve)))
    if (isRefused) this.closeRefused()
    else if (this.phase === 'running') this.closeWindows()
  }

  relaunch({ args = process.argv.slice(1) }: { args?: string[] } = {}) {
    if (process.connected) process.send!({ relaunch: args } satisfies Relaunch)
  }

  private closeWindows() {
    this.phase = 'quitting'
    baseWindows.clear()
    if (windows.size === 0) this.leave()
    else for (const window of windows.values()) window.close()
  }

  /** A window that refuses to close keeps the application running. */
  closeRefused() {
    if (this.phase === 'quitting') this.phase = 'running'
  }

  allWindowsClosed() {
    if (this.phase === 'quitting') this.leave()
    else if (this.phase === 'running' && baseWindows.size === 0 && !this.emit('window-all-closed'))
      this.quit()
  }

  private leave() {
    if (prevented(this, 'will-quit')) this.phase = 'running'
    else this.end(0)
  }

  exit(code = 0) {
    this.end(code)
  }

  private end(code: number) {
    if (this.phase === 'gone') return
    this.phase = 'gone'
    for (const window of windows.values()) window.destroy()
    this.emit('quit', createEvent({}), code)
    // The browser writes local storage when it closes. The lock is released after that, so that a restart finds it all.
    void Promise.resolve(this.browser?.then((browser) => browser.close()))
      .catch(() => {})
      .finally(() => {
        this.releaseLock?.()
        // In a unit test, the process must go on after the application has quit.
        if (!settings.build) return
        // With a debugger attached, the process would not end by itself, and every restart by hot reload would hang.
        if (inspectorAddress() && process.connected) process.send!({ exitCode: code } satisfies Farewell)
        else process.exit(code)
      })
  }

  focus() {
    windows.values().next().value?.focus()
  }

  getName = () => this.name
  setName(name: string) {
    this.name = name
  }
  get userAgentFallback() {
    return this.userAgent || defaultUserAgent(this.name, this.version)
  }
  set userAgentFallback(userAgent: string) {
    this.userAgent = userAgent
  }
  getVersion = () => this.version
  getAppPath = () => this.folder
  getLocale = () => 'zh-CN'
  getSystemLocale = () => 'zh-CN'

  getPath(name: string): string {
    if (name === 'userData' && !this.folders.has(name) && commandLine.hasSwitch('user-data-dir')) {
      return path.resolve(commandLine.getSwitchValue('user-data-dir'))
    }
    return this.folders.get(name) ?? standardPath(name, this.name, () => this.getPath('userData'))
  }

  setPath(name: string, folder: string) {
    if (!path.isAbsolute(folder)) throw new Error('Path must be absolute')
    this.folders.set(name, folder)
  }

  requestSingleInstanceLock(data: Record<string, unknown> = {}) {
    if (this.releaseLock) return true
    const folder = ensureFolder(this.getPath('userData'))
    const mine = { args: process.argv, directory: process.cwd(), data }
    this.releaseLock = takeLock(folder, mine, (start) => {
      this.emit('second-instance', createEvent({}), start.args, start.directory, start.data)
    })
    // No other client uses this folder now. The browser takes 0.2 s to start, so it is started this early.
    if (this.releaseLock && settings.build) this.startBrowser().catch(() => {})
    return this.releaseLock !== null
  }

  hasSingleInstanceLock = () => this.releaseLock !== null

  releaseSingleInstanceLock() {
    this.releaseLock?.()
    this.releaseLock = null
  }

  setAsDefaultProtocolClient(scheme: string, program = process.execPath, args: string[] = []) {
    record.schemeCommands.set(scheme, [program, ...args])
    record.schemeOwners.set(scheme, this.name)
    return true
  }

  isDefaultProtocolClient = (scheme: string) => record.schemeOwners.get(scheme) === this.name
  getApplicationNameForProtocol = (url: string) => record.schemeOwners.get(url.split(':')[0]!) ?? ''

  setAboutPanelOptions(options: AboutPanelOptionsOptions) {
    record.aboutPanel = options
  }

  /** Does nothing: the id only groups taskbar buttons, and there is no taskbar here. */
  setAppUserModelId() {}
  getAppMetrics = () => processMetrics(this.browser)
}

export const app = complete('app', new App())
