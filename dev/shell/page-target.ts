import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { app } from './app'
import type { Browser } from './browser'
import { shellBuild } from './bundle'
import type { Line, Protocol } from './cdp'
import { frames } from './frames'
import { createPagePlace, outerBounds, sizePage, type Place } from './page-place'
import { bridgeWorld, sendName } from './page/messages'
import { watchRequests } from './requests'
import type { Session } from './session'
import { settings } from './settings'

export interface PageOptions {
  session: Session
  place: Place
  backgroundColor: string | undefined
  preload: string | undefined
  /** Bridge scripts run in the frames inside the page too. */
  inFrames: boolean
  /** The page draws the window's title bar, and says where it can be dragged. */
  isFrameless: boolean
}

export interface Page {
  line: Line
  place: ReturnType<typeof createPagePlace>
  close(): Promise<void>
}

interface Target {
  targetId: string
  sessionId: string
}

/** Pages that wait for their scripts, and callers that wait for a page, by page id or by an address with `MARK`. */
const arrivals = new Map<string, (target: Target) => void>()
const arrived = new Map<string, Target>()
const MARK = 'data:text/html,'
/** Callbacks for the end of a page, by its session id. */
const ends = new Map<string, () => void>()

let connected: Promise<Browser> | undefined

async function connect() {
  const browser = await app.startBrowser()
  browser.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
    if (targetInfo.openerId) {
      // A page has opened this window. The main process refuses all such windows, so the window is closed.
      browser
        .page(sessionId)
        .send('Runtime.runIfWaitingForDebugger')
        .catch(() => {})
      browser.browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
    } else if (waitingForDebugger) {
      const { targetId, url } = targetInfo
      const key = url.startsWith(MARK) ? url : targetId
      const expected = arrivals.get(key)
      if (expected) expected({ targetId, sessionId })
      else arrived.set(key, { targetId, sessionId })
    }
  })
  browser.browser.on('Target.detachedFromTarget', ({ sessionId, targetId }) => {
    ends.get(sessionId)?.()
    ends.delete(sessionId)
    browser.forget(sessionId)
    // If the browser is visible, the user can close its windows. The application's window must then close too.
    frames.get(targetId ?? '')?.contents.emit('-closed')
  })
  const filter = [{ type: 'page' }]
  await Promise.all([
    browser.browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    }),
    watchRequests(browser),
  ])
  return browser
}

let scripts: { page: string; bridge: string } | undefined

async function pageScripts() {
  if (scripts) return scripts
  const folder = settings.build ?? (await shellBuild())
  const read = (name: string) => readFileSync(path.join(folder, name), 'utf8')
  scripts = { page: `${read('page.js')}\n${storageScript()}`, bridge: read('bridge.js') }
  return scripts
}

/** Fills the local storage of the client's own pages, which come from files or from the development server. */
const storageScript = () => `if (/^(file|http):$/.test(location.protocol)) {
  for (const [key, value] of Object.entries(${JSON.stringify(settings.localStorage)})) localStorage[key] ??= value
}`

function bridgeScript(runtime: string, { preload, inFrames, isFrameless }: PageOptions) {
  const { platform, arch } = process
  const facts = { platform, arch, inFrames, isFrameless, preload: preload ?? '' }
  const source = preload
    ? `function (require, module, exports, process) {${readFileSync(preload, 'utf8')}\n}`
    : 'undefined'
  return `{${runtime}\nvostralaShell.start(${JSON.stringify(facts)}, ${source})}`
}

async function arrival(key: string): Promise<Target> {
  const target = arrived.get(key) ?? (await new Promise<Target>((resolve) => arrivals.set(key, resolve)))
  arrived.delete(key)
  arrivals.delete(key)
  return target
}

async function openTabbedWindow({ browser }: Browser, place: Place, browserContextId: string | undefined) {
  const { targetId } = await browser.send('Target.createTarget', {
    url: 'about:blank',
    newWindow: true,
    browserContextId,
    ...(settings.headless || place.state === 'normal'
      ? outerBounds(place.bounds)
      : { windowState: place.state }),
  })
  return arrival(targetId)
}

async function openBareWindow(browser: Browser) {
  const mark = MARK + randomUUID()
  const [target] = await Promise.all([arrival(mark), browser.askForBareWindow(mark)])
  // The marked address is left before `listen` is called, because its load would count as that of the first real page.
  const line = browser.page(target.sessionId)
  await line.send('Runtime.runIfWaitingForDebugger')
  await line.send('Page.navigate', { url: 'about:blank' })
  return target
}

/** Opens a new window of the browser. Its first document already has the bridge. */
export async function openPage(
  options: PageOptions,
  listen: (line: Line, targetId: string) => void,
): Promise<Page> {
  connected ??= connect()
  const [browser, runtime, browserContextId] = await Promise.all([
    connected,
    pageScripts(),
    options.session.contextId(),
  ])
  const bridge = bridgeScript(runtime.bridge, options)
  // Only the protocol can open a window with a session of its own, but the windows that it opens have tabs.
  const hasTabs = settings.headless || browserContextId !== undefined
  const { targetId, sessionId } = await (hasTabs
    ? openTabbedWindow(browser, options.place, browserContextId)
    : openBareWindow(browser))

  const line = browser.page(sessionId)
  const ended = new Promise<void>((resolve) => ends.set(sessionId, resolve))
  listen(line, targetId)
  // The page is paused until the last of these commands. If an earlier one were awaited alone, it might never return.
  const ready = [
    line.send('Page.enable'),
    line.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    line.send('Runtime.enable'),
    line.send('Runtime.addBinding', { name: sendName, executionContextName: bridgeWorld }),
    line.send('Page.addScriptToEvaluateOnNewDocument', { source: runtime.page }),
    line.send('Page.addScriptToEvaluateOnNewDocument', { source: bridge, worldName: bridgeWorld }),
    line.send('Emulation.setUserAgentOverride', { userAgent: options.session.getUserAgent() }),
    ...appearance(line, options),
    line.send('Runtime.runIfWaitingForDebugger'),
  ]
  await Promise.all(ready)
  const { windowId } = await browser.browser.send('Browser.getWindowForTarget', { targetId })
  const place = createPagePlace(browser, line, windowId, hasTabs)
  if (!hasTabs) {
    // The browser has chosen a place for the window. The window must be visible while it is moved to the right one.
    await place.move({ ...options.place, state: 'normal' })
    await place.move(options.place)
  }
  return {
    line,
    place,
    async close() {
      if (!ends.has(sessionId)) return
      await Promise.all([ended, browser.browser.send('Target.closeTarget', { targetId })])
    },
  }
}

function appearance(line: Line, { place, backgroundColor }: PageOptions): Promise<unknown>[] {
  const color = backgroundColor ? parseColor(backgroundColor) : null
  return [
    ...(color ? [line.send('Emulation.setDefaultBackgroundColorOverride', { color })] : []),
    ...(settings.headless ? [sizePage(line, place.bounds)] : []),
  ]
}

/** Reads #rgb, #rrggbb, or the shell's #aarrggbb. Returns null for other texts. */
function parseColor(text: string): Protocol.DOM.RGBA | null {
  const digits = /^#([0-9a-f]{8}|[0-9a-f]{6}|[0-9a-f]{3})$/i.exec(text)?.[1]
  if (!digits) return null
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const [r, g, b, a = 255] = full
    .match(/../g)!
    .slice(-3)
    .map((pair) => Number.parseInt(pair, 16))
  const alpha = full.length === 8 ? Number.parseInt(full.slice(0, 2), 16) : a
  return { r: r!, g: g!, b: b!, a: alpha / 255 }
}
