import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { Duplex } from 'node:stream'
import { hostSwitches } from './arguments'
import { connect } from './cdp'
import { host, settings } from './settings'

const flags = [
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--disable-popup-blocking',
  '--allow-file-access-from-files',
  '--autoplay-policy=no-user-gesture-required',
  // The timers of a page aren't slowed down while its window is hidden behind others.
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  // The main process decides on permissions, so the browser grants them all. It also gets a fake microphone.
  '--use-fake-ui-for-media-stream',
  '--use-fake-device-for-media-stream',
  // The media server runs on this machine, which may have no other network than loopback.
  '--allow-loopback-in-peer-connection',
  '--disable-quic',
  '--disable-sync',
  '--disable-extensions',
  '--disable-default-apps',
  '--disable-breakpad',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-component-extensions-with-background-pages',
  `--disable-features=${[
    'Translate',
    'OptimizationHints',
    'MediaRouter',
    'DialMediaRouteProvider',
    'HttpsUpgrades',
    'LocalNetworkAccessChecks',
    // With these two, every window would load two more pages, for the suggestions of the address bar.
    'WebUIOmniboxPopup',
    'WebUIOmniboxAimPopup',
  ]}`,
  // The client sets this switch itself, but here the browser starts before the client does so.
  '--enable-aggressive-domstorage-flushing',
  '--password-store=basic',
  '--use-mock-keychain',
]

/** Tells the launcher the browser's process id, so that the launcher can end both processes. */
export interface BrowserStart {
  browser: number
}

export type Browser = Awaited<ReturnType<typeof launchBrowser>>

export async function launchBrowser(folder: string) {
  if (!settings.browser) throw new Error('No Chromium found: install it, or set CHROMIUM_PATH to one')
  const profile = path.join(folder, 'profile')
  const portFile = path.join(profile, 'DevToolsActivePort')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  rmSync(portFile, { force: true })
  const everyStart = [
    `--user-data-dir=${profile}`,
    // Hides the bar above the page that warns of these switches.
    '--test-type',
    // The sandbox refuses to run as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ]
  const env = {
    ...process.env,
    HOME: folder,
    XDG_CONFIG_HOME: folder,
    XDG_CACHE_HOME: folder,
    XDG_DATA_HOME: folder,
  }
  const child = spawn(
    settings.browser,
    [
      ...flags,
      ...hostSwitches(settings.hosts, settings.certificate?.spki),
      ...(settings.headless ? ['--headless=new', '--disable-gpu', '--screen-info={1920x1080}'] : []),
      ...(settings.microphone ? [`--use-file-for-fake-audio-capture=${settings.microphone}`] : []),
      ...everyStart,
      `--remote-debugging-port=${settings.debugPort}`,
    ],
    {
      stdio: ['ignore', 'ignore', process.env.VOSTRALA_SHELL_LOG ? 'inherit' : 'ignore', 'pipe', 'pipe'],
      // The browser gets its own process group: Ctrl+C in a terminal must not end it before the client has saved.
      detached: host !== 'win32',
      env,
    },
  )
  process.send?.({ browser: child.pid! } satisfies BrowserStart)
  /** Resolves with the signal or the exit code. */
  const ended = new Promise<string>((resolve) =>
    child.once('exit', (code, signal) => resolve(signal ?? `code ${code}`)),
  )
  const failed = new Promise<never>((_resolve, reject) => child.once('error', reject))
  const connection = connect(child.stdio[3] as Duplex, child.stdio[4] as Duplex)
  const answer = connection.browser.send('Browser.getVersion').catch(async () => {
    throw new Error(`The browser has ended with ${await ended} while it started`)
  })
  const { product } = await Promise.race([answer, failed])

  return {
    ...connection,
    version: product.replace(/^.*\//, ''),
    ended,
    /** Opens a window without tabs. The protocol can't do this, so a second browser process passes the request on. */
    async askForBareWindow(url: string) {
      const second = spawn(child.spawnfile, [...everyStart, `--app=${url}`], { stdio: 'ignore', env })
      const [code] = (await once(second, 'exit')) as [number | null]
      if (code !== 0) throw new Error(`The browser made no window: it ended with ${code}`)
    },
    /** Returns the address at which other programs can reach the pages. Waits until the browser has opened the port. */
    async endpoint() {
      if (settings.debugPort) return `http://127.0.0.1:${settings.debugPort}`
      // The browser creates the file a moment before it writes the port into it.
      const port = () => existsSync(portFile) && /^(\d+)\n/.exec(readFileSync(portFile, 'utf8'))?.[1]
      while (!port()) await new Promise((resolve) => setTimeout(resolve, 5))
      return `http://127.0.0.1:${port()}`
    },
    async close() {
      // On a busy machine, the browser needs seconds to write its profile. After a minute, it hangs and is killed.
      const last = setTimeout(() => child.kill('SIGKILL'), 60_000)
      connection.browser.send('Browser.close').catch(() => {})
      await ended
      clearTimeout(last)
    },
  }
}
