import { EventEmitter } from 'node:events'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type {
  HandlerDetails,
  LoadFileOptions,
  WebContents as ElectronContents,
  WindowOpenHandlerResponse,
} from 'electron'
import type { Line, Protocol } from './cdp'
import { decode, encode } from './clone'
import { createEvent } from './events'
import { frames, WebFrameMain } from './frames'
import { receive } from './ipc-main'
import { completeClass, markDestroyed } from './missing'
import { NativeImage } from './native-image'
import { createNavigation } from './navigation'
import { openPage, type Page, type PageOptions } from './page-target'
import { bridgeWorld, type FromPage, type ToPage } from './page/messages'
import { tell } from './settings'

type Supported = Pick<
  ElectronContents,
  | 'loadURL'
  | 'loadFile'
  | 'reload'
  | 'getURL'
  | 'getTitle'
  | 'isLoading'
  | 'isDestroyed'
  | 'isCrashed'
  | 'send'
  | 'executeJavaScript'
  | 'setWindowOpenHandler'
  | 'openDevTools'
  | 'closeDevTools'
  | 'toggleDevTools'
  | 'isDevToolsOpened'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'delete'
  | 'forcefullyCrashRenderer'
  | 'setBackgroundThrottling'
>

const living = new Map<number, WebContents>()
let count = 0

/** One page. The object can be used immediately. Commands to the browser are sent in order once its page is open. */
export class WebContents extends EventEmitter implements Supported {
  readonly id = ++count
  readonly mainFrame = new WebFrameMain(this, null)
  readonly session
  /** The page in the browser that this object controls. */
  readonly page: Promise<Page>
  private readonly navigation
  private title = ''
  private crashed = false
  private devTools = false
  private openHandler: (details: HandlerDetails) => WindowOpenHandlerResponse = () => ({ action: 'allow' })

  constructor(options: PageOptions) {
    super()
    living.set(this.id, this)
    this.session = options.session
    this.page = openPage(options, (line, targetId) => this.listen(line, targetId))
    this.navigation = createNavigation(
      this,
      this.page.then(({ line }) => line),
    )
    // If the browser doesn't start, every call on this page fails. The error is printed in case nobody calls.
    this.page.catch((error: Error) => this.isDestroyed() || console.error('[shell]', error.message))
  }

  private listen(line: Line, targetId: string) {
    this.mainFrame.appear(targetId)
    this.navigation.listen(line)
    const contexts = new Map<number, WebFrameMain>()

    line.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      const parent = frames.get(parentFrameId)
      if (parent) new WebFrameMain(this, parent, frameId)
    })
    line.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason !== 'swap') frames.get(frameId)?.detach()
    })
    line.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as unknown as { frameId: string; isDefault: boolean }
      const frame = frames.get(frameId)
      if (!frame) return
      // Other programs that control the browser create their own worlds in the document. These are ignored.
      if (!isDefault && context.name !== bridgeWorld) return
      contexts.set(context.id, frame)
      frame.worlds[isDefault ? 'page' : 'bridge'] = context.id
    })
    line.on('Runtime.executionContextsCleared', () => {
      for (const frame of contexts.values()) frame.worlds = { page: null, bridge: null }
      contexts.clear()
    })
    line.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      const frame = contexts.get(executionContextId)
      if (frame) this.hear(frame, decode(payload) as FromPage)
    })
    line.on('Page.windowOpen', (asked) => this.openWindow(asked))
    line.on('Page.javascriptDialogOpening', ({ type }) => {
      // Nobody sees the page's dialogs. Questions are declined, but a page that wants to close may do so.
      line
        .send('Page.handleJavaScriptDialog', { accept: type !== 'confirm' && type !== 'prompt' })
        .catch(() => {})
    })
    line.on('Inspector.targetCrashed', () => {
      this.crashed = true
      this.emit('render-process-gone', createEvent({}), { reason: 'crashed', exitCode: 139 })
    })
    line.on('Inspector.targetReloadedAfterCrash', () => void (this.crashed = false))
  }

  private hear(frame: WebFrameMain, message: FromPage) {
    if (message.type === 'context-menu')
      this.emit('context-menu', createEvent({}), { ...message.params, frame })
    else if (message.type === 'key') this.emit('before-input-event', createEvent({}), message.press)
    else if (message.type === 'shortcut') this.emit('-shortcut', message.press)
    else if (message.type === 'title') this.titleChanged(message.title)
    else if (message.type === 'preload-error') {
      console.error(`[shell] Unable to load the preload script\n${message.text}`)
      this.emit('preload-error', createEvent({}), '', new Error(message.text))
    } else receive(this, frame, message)
  }

  /** Sends a message to the bridge of one document. Does nothing if the document has no bridge or is gone. */
  post(frame: WebFrameMain, message: ToPage) {
    const text = encode(message)
    void this.page
      .then(({ line }) => {
        if (frame.worlds.bridge === null) return
        return line.send('Runtime.callFunctionOn', {
          functionDeclaration: 'function (text) { vostralaShellReceive(text) }',
          executionContextId: frame.worlds.bridge,
          arguments: [{ value: text }],
        })
      })
      .catch(() => {})
  }

  send(channel: string, ...args: unknown[]) {
    this.post(this.mainFrame, { type: 'message', channel, args })
  }

  private openWindow({ url, windowName, windowFeatures }: Protocol.Page.windowOpenPayload) {
    const features = windowFeatures
      .filter((feature) => /^(width|height|left|top|popup)/.test(feature))
      .join(',')
    const { action } = this.openHandler({
      url,
      frameName: windowName === '_blank' ? '' : windowName,
      features,
      disposition: features ? 'new-window' : 'foreground-tab',
      referrer: { url: '', policy: 'default' },
    })
    if (action === 'allow')
      console.error(`[shell] Pages can't open windows in the stand-in: ${url} stays closed`)
  }

  setWindowOpenHandler(handler: (details: HandlerDetails) => WindowOpenHandlerResponse) {
    this.openHandler = handler
  }

  loadURL(url: string) {
    return this.navigation.loadURL(url)
  }

  loadFile(file: string, { query, search, hash }: LoadFileOptions = {}) {
    const url = pathToFileURL(path.resolve(file))
    url.search = query ? String(new URLSearchParams(query)) : (search ?? '')
    url.hash = hash ?? ''
    return this.loadURL(url.href)
  }

  reload() {
    this.navigation.reload().catch(() => {})
  }

  /** `requests.ts` asks this whether a document may be loaded, and reports failed requests to it. */
  get gate() {
    return this.navigation
  }

  getURL() {
    return this.mainFrame.url
  }
  getTitle() {
    return this.title
  }
  isLoading() {
    return this.navigation.isLoading()
  }
  isCrashed() {
    return this.crashed
  }
  isDestroyed() {
    return !living.has(this.id)
  }

  private titleChanged(title: string) {
    this.title = title
    this.emit('page-title-updated', createEvent({}), title, true)
  }

  executeJavaScript(code: string, userGesture = false) {
    return this.evaluate(this.mainFrame, code, userGesture)
  }

  async evaluate(frame: WebFrameMain, expression: string, userGesture: boolean): Promise<unknown> {
    const { line } = await this.page
    const { result, exceptionDetails } = await line.send('Runtime.evaluate', {
      expression,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
      ...(frame.worlds.page === null ? {} : { contextId: frame.worlds.page }),
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async capturePage() {
    const { line } = await this.page
    const { data } = await line.send('Page.captureScreenshot', { format: 'png' })
    return NativeImage.createFromBuffer(Buffer.from(data, 'base64'))
  }

  private command(name: string) {
    const key = { type: 'keyDown' as const, commands: [name] }
    void this.page.then(({ line }) => line.send('Input.dispatchKeyEvent', key)).catch(() => {})
  }

  undo() {
    this.command('undo')
  }
  redo() {
    this.command('redo')
  }
  cut() {
    this.command('cut')
  }
  copy() {
    this.command('copy')
  }
  paste() {
    this.command('paste')
  }
  delete() {
    this.command('delete')
  }
  selectAll() {
    this.command('selectAll')
  }

  openDevTools() {
    this.devTools = true
    tell('Developer tools: open the debug address in another browser')
  }
  closeDevTools() {
    this.devTools = false
  }
  toggleDevTools() {
    if (this.devTools) this.closeDevTools()
    else this.openDevTools()
  }
  isDevToolsOpened() {
    return this.devTools
  }

  /** Does nothing: the browser never throttles pages in the background. */
  setBackgroundThrottling() {}

  forcefullyCrashRenderer() {
    void this.page.then(({ line }) => line.send('Page.crash')).catch(() => {})
  }

  /** Resolves when the page has run its last scripts, or when the browser can't be reached any more. */
  async closePage() {
    await this.page.then((page) => page.close()).catch(() => {})
  }

  end() {
    if (!living.delete(this.id)) return
    void this.closePage()
    this.mainFrame.detach()
    this.navigation.end()
    markDestroyed(this)
    this.emit('destroyed')
  }
}

completeClass('webContents', WebContents)

export const webContents = {
  fromId: (id: number) => living.get(id),
  getAllWebContents: () => [...living.values()],
} satisfies Partial<Record<keyof typeof Electron.WebContents, unknown>>
