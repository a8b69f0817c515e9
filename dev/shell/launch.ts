import { spawn, type ChildProcess } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { findBrowser } from '../../scripts/browser.mjs'
import { root } from '../../scripts/root'
import type { Farewell, Relaunch } from './app'
import { shellArguments } from './arguments'
import type { BrowserStart } from './browser'
import { shellBuild } from './bundle'
import { devCertificate } from './certificate'
import type { Desktop } from './desktop'
import type { DesktopCall, DesktopReply } from './desktop-server'
import { settingsVariable, type ShellSettings } from './settings'

export interface LaunchOptions {
  /** Folder of the application, whose package.json names its main script. This repository when left out. */
  application?: string
  /** Arguments behind the application, as on the shell's own command line. */
  args?: string[]
  /** Where the client keeps its data; the system's place for that when left out. */
  userData?: string
  env?: NodeJS.ProcessEnv
  /** A folder that takes the place of the user's home, with all that the client and its browser leave there. */
  home?: string
  /** Runs the client's branches for another system, as far as its programs aren't needed. */
  platform?: NodeJS.Platform
  /** The client takes itself for an installed one, whose resources lie in this folder. */
  installedResources?: string
  /** Host names that live on this machine, with their ports; they speak TLS with `devCertificate` of these names. */
  hosts?: Record<string, number>
  /** What the client's pages find in local storage, unless it is there already. */
  localStorage?: Record<string, string>
  /** A WAV file that the microphone hears over and over; it beeps when left out. */
  microphone?: string
  /** Without a display there is no choice. */
  headless?: boolean
  /** Any free port when left out. */
  debugPort?: number
  /** Where a debugger attaches to the main process; it can't when left out. */
  inspectPort?: number
  /** Dialogs wait for an answer through `desktop`. Otherwise they are cancelled, and what happens is printed. */
  isWatched?: boolean
  /** Where the client's output goes: kept for `output()`, or to this console. */
  output?: 'keep' | 'inherit'
}

export type RemoteDesktop = {
  [K in keyof Desktop]: (...args: Parameters<Desktop[K]>) => Promise<Awaited<ReturnType<Desktop[K]>>>
}

export interface Shell {
  desktop: RemoteDesktop
  /** Runs a function in the main process. It sees its arguments alone, and both ways only plain data travel. */
  evaluate: <Result, Arg = undefined>(
    run: (electron: typeof Electron.CrossProcessExports, arg: Arg) => Result,
    ...arg: Arg extends undefined ? [] : [Arg]
  ) => Promise<Awaited<Result>>
  process: ChildProcess
  /** The exit code, once the client is gone. */
  ended: Promise<number | null>
  /** Once the client is gone: the one that it asked to be followed by, or null. */
  successor: Promise<Shell | null>
  output(): string
  /** As the user quits it; the client saves what it has. */
  quit(): Promise<number | null>
  /** At once, without a chance to save, and with the clients that followed it. */
  kill(): Promise<void>
}

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY ?? process.env.WAYLAND_DISPLAY)

/** What runs at present, for whoever looks into a test that failed. */
export const running = new Set<Shell>()

/**
 * Starts an application in the stand-in shell: a process of its own, which ends with this one. A command line, where
 * one is given, takes the place of that which the options make.
 */
export async function launch(options: LaunchOptions = {}, commandLine?: string[]): Promise<Shell> {
  const { application = root, home, hosts = {}, isWatched = true, output = 'keep' } = options
  const [build, certificate] = await Promise.all([
    shellBuild(),
    Object.keys(hosts).length > 0 ? devCertificate(Object.keys(hosts)) : null,
  ])
  const settings: ShellSettings = {
    browser: findBrowser(),
    headless: options.headless ?? !hasDisplay(),
    debugPort: options.debugPort ?? 0,
    platform: options.platform,
    installedResources: options.installedResources,
    hosts,
    certificate: certificate && { cert: certificate.cert, spki: certificate.spki },
    localStorage: options.localStorage ?? {},
    microphone: options.microphone,
    build,
    isWatched,
  }
  const args = commandLine ?? shellArguments({ ...options, application, spki: certificate?.spki })
  const child = spawn(process.execPath, [path.join(build, 'start.mjs'), ...args], {
    cwd: application,
    env: {
      ...process.env,
      ...(home && homeVariables(home)),
      ...options.env,
      [settingsVariable]: JSON.stringify(settings),
    },
    stdio: ['ignore', output === 'keep' ? 'pipe' : 'inherit', output === 'keep' ? 'pipe' : 'inherit', 'ipc'],
  })

  let text = ''
  const printed = [child.stdout, child.stderr].map((stream) => {
    stream?.setEncoding('utf8').on('data', (more: string) => (text = (text + more).slice(-200_000)))
    return stream && new Promise((resolve) => stream.once('close', resolve))
  })
  const calls = new Map<number, { resolve(value: never): void; reject(error: Error): void }>()
  let browser: number | null = null
  let relaunch: string[] | null = null
  let farewell: number | null = null
  child.on('message', (message: DesktopReply | BrowserStart | Relaunch | Farewell) => {
    if ('relaunch' in message) return void (relaunch = message.relaunch)
    if ('exitCode' in message) {
      farewell = message.exitCode
      return void child.kill('SIGKILL')
    }
    if ('browser' in message) return void (browser = message.browser)
    const { id, result, error } = message
    const call = calls.get(id)
    calls.delete(id)
    if (error === undefined) call?.resolve(result as never)
    else call?.reject(new Error(error))
  })
  const exited = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('exit', (code) => resolve(code ?? farewell))
  })
  const ended = Promise.all([exited, ...printed]).then(([code]) => {
    for (const call of calls.values())
      call.reject(new Error(`The client has ended with code ${code}\n${text}`))
    calls.clear()
    return code
  })

  let isKilled = false
  // The last message may be read after the process has ended.
  const allHeard = new Promise((resolve) => child.once('disconnect', resolve))
  const successor = Promise.all([ended, allHeard]).then(
    () => (relaunch && !isKilled ? launch(options, relaunch) : null),
    () => null,
  )

  let count = 0
  const desktop = new Proxy({} as RemoteDesktop, {
    get: (_target, name) => {
      // An awaited object is asked whether it is a promise.
      if (typeof name === 'symbol' || name === 'then') return undefined
      return (...callArgs: unknown[]) =>
        new Promise((resolve, reject) => {
          if (!child.connected) return reject(new Error(`The client is not running\n${text}`))
          const call: DesktopCall = { id: ++count, name: name as keyof Desktop, args: callArgs }
          calls.set(call.id, { resolve, reject })
          // Without a callback, a client that is just ending would count as one that never started.
          child.send(call, (error) => error && reject(error))
        })
    },
  })

  const shell: Shell = {
    desktop,
    evaluate: (run, ...arg) => desktop.evaluate(String(run), arg[0]) as never,
    process: child,
    ended,
    successor,
    output: () => text,
    async quit() {
      desktop.quit().catch(() => {})
      return ended
    },
    async kill() {
      isKilled = true
      child.kill('SIGKILL')
      await ended
      if (browser) endGroup(browser)
      await (await successor)?.kill()
    },
  }
  running.add(shell)
  exited.finally(() => running.delete(shell)).catch(() => {})
  return shell
}

/** The browser ends by itself when its client is gone, but only after a moment, and it writes until then. */
function endGroup(leader: number) {
  try {
    process.kill(process.platform === 'win32' ? leader : -leader, 'SIGKILL')
  } catch {
    // It was faster.
  }
}

function homeVariables(home: string): NodeJS.ProcessEnv {
  const inHome = (folder: string) => path.join(home, folder)
  mkdirSync(inHome('tmp'), { recursive: true })
  return {
    HOME: home,
    USERPROFILE: home,
    APPDATA: inHome('AppData'),
    LOCALAPPDATA: inHome('AppData/Local'),
    XDG_CONFIG_HOME: inHome('.config'),
    XDG_CACHE_HOME: inHome('.cache'),
    XDG_DATA_HOME: inHome('.local'),
    TMPDIR: inHome('tmp'),
    TEMP: inHome('tmp'),
    TMP: inHome('tmp'),
  }
}
