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
  /** The folder of the application, whose package.json names its main script. Default: this repository. */
  application?: string
  /** Arguments that follow the application's folder on the shell's command line. */
  args?: string[]
  /** The folder for the client's data. Default: the system's usual place. */
  userData?: string
  env?: NodeJS.ProcessEnv
  /** A folder that replaces the user's home. The client and its browser leave all their files there. */
  home?: string
  /** Makes the client behave as on this system, except where it needs that system's programs. */
  platform?: NodeJS.Platform
  /** Makes the client behave as if it were installed, with its resources in this folder. */
  installedResources?: string
  /** Host names that are served by local ports. The servers must use TLS with the `devCertificate` of these names. */
  hosts?: Record<string, number>
  /** Entries for the local storage of the client's pages. Existing entries are kept. */
  localStorage?: Record<string, string>
  /** A WAV file that the microphone plays in a loop. Default: a beep. */
  microphone?: string
  /** Whether the windows are hidden. Default: only on a machine without a display, where they must be. */
  headless?: boolean
  /** The port for programs that control the pages. Default: any free port. */
  debugPort?: number
  /** The port at which a debugger can attach to the main process. Without a port, none can. */
  inspectPort?: number
  /** Whether stack traces of the main process name its sources. The start then takes about 0.2 s longer. */
  sourceMaps?: boolean
  /** If true, dialogs wait for an answer through `desktop`. Otherwise they are cancelled, and events are printed. */
  isWatched?: boolean
  /** Where the client's output goes: kept for `output()`, or to this console. */
  output?: 'keep' | 'inherit'
}

export type RemoteDesktop = {
  [K in keyof Desktop]: (...args: Parameters<Desktop[K]>) => Promise<Awaited<ReturnType<Desktop[K]>>>
}

export interface Shell {
  desktop: RemoteDesktop
  /** Runs a function in the main process. The function sees only its arguments, and only plain data can be passed. */
  evaluate: <Result, Arg = undefined>(
    run: (electron: typeof Electron.CrossProcessExports, arg: Arg) => Result,
    ...arg: Arg extends undefined ? [] : [Arg]
  ) => Promise<Awaited<Result>>
  process: ChildProcess
  /** The exit code, once the client is gone. */
  ended: Promise<number | null>
  /** Resolves when the client has ended: with the new client if it has asked for a restart, else with null. */
  successor: Promise<Shell | null>
  output(): string
  /** Quits as the user does, so that the client can save its data. */
  quit(): Promise<number | null>
  /** Kills the client, and the clients that followed it, without a chance to save. */
  kill(): Promise<void>
}

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY ?? process.env.WAYLAND_DISPLAY)

/** All clients that are running, for the examination of failed tests. */
export const running = new Set<Shell>()

/**
 * Starts an application in the stand-in shell, as a process that ends with this one. If `commandLine` is given, it
 * replaces the arguments made from `options`.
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
  const nodeOptions = options.sourceMaps ? ['--enable-source-maps'] : []
  const child = spawn(process.execPath, [...nodeOptions, path.join(build, 'start.mjs'), ...args], {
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
  // The process may end before its last message is read, which can be the request for a restart.
  const allHeard = new Promise((resolve) => child.once('disconnect', resolve))
  const successor = Promise.all([ended, allHeard]).then(
    () => (relaunch && !isKilled ? launch(options, relaunch) : null),
    () => null,
  )

  let count = 0
  const desktop = new Proxy({} as RemoteDesktop, {
    get: (_target, name) => {
      // `await` reads `then`. If this were a function, `desktop` would be taken for a promise.
      if (typeof name === 'symbol' || name === 'then') return undefined
      return (...callArgs: unknown[]) =>
        new Promise((resolve, reject) => {
          if (!child.connected) return reject(new Error(`The client is not running\n${text}`))
          const call: DesktopCall = { id: ++count, name: name as keyof Desktop, args: callArgs }
          calls.set(call.id, { resolve, reject })
          // Without a callback, a failed `send` emits `error`, which would look as if the client had never started.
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

/** Kills the browser of a client that is gone. The browser would end by itself, but it writes files until then. */
function endGroup(leader: number) {
  try {
    process.kill(process.platform === 'win32' ? leader : -leader, 'SIGKILL')
  } catch {
    // The browser had already ended.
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
