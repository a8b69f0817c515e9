import type {
  BrowserWindow as ElectronWindow,
  BrowserWindowConstructorOptions,
  IgnoreMouseEventsOptions,
  LoadFileOptions,
  Point,
} from 'electron'
import { app } from './app'
import { createEvent, prevented } from './events'
import { completeClass, markDestroyed } from './missing'
import type { Place } from './page-place'
import { session, type Session } from './session'
import { runShortcut } from './shortcuts'
import { WebContents } from './web-contents'
import { WindowFrame } from './window-frame'
import { windows } from './windows'

type Supported = Pick<
  ElectronWindow,
  | 'loadURL'
  | 'loadFile'
  | 'reload'
  | 'show'
  | 'showInactive'
  | 'hide'
  | 'isVisible'
  | 'focus'
  | 'blur'
  | 'isFocused'
  | 'close'
  | 'destroy'
  | 'isDestroyed'
  | 'getTitle'
  | 'setTitle'
  | 'setAlwaysOnTop'
  | 'isAlwaysOnTop'
  | 'setOpacity'
  | 'getOpacity'
  | 'setIgnoreMouseEvents'
  | 'setWindowButtonPosition'
  | 'getWindowButtonPosition'
  | 'setVisibleOnAllWorkspaces'
  | 'setSkipTaskbar'
  | 'setFocusable'
  | 'isFocusable'
  | 'getMediaSourceId'
>

let count = 0
let focusedId = 0

/** Properties of a window that only a real window manager would show. */
interface Looks {
  opacity: number
  alwaysOnTop: boolean
  focusable: boolean
  frame: boolean
  transparent: boolean
  skipTaskbar: boolean
  everyWorkspace: boolean
  ignoresMouse: boolean
  forwardsMouse: boolean
  buttonPosition: Point | null
}

export class BrowserWindow extends WindowFrame implements Supported {
  readonly id = ++count
  readonly webContents: WebContents
  readonly looks: Looks
  private visible = false
  private closing = false
  private title: string
  private changes = 0
  private isMoving = false
  private wantsKeyboard = false

  static getAllWindows = () => [...windows.values()]
  static getFocusedWindow = () => windows.get(focusedId) ?? null
  static fromId = (id: number) => windows.get(id) ?? null
  static fromWebContents = (contents: WebContents) =>
    [...windows.values()].find(({ webContents }) => webContents === contents) ?? null

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super(options)
    const {
      webPreferences: page = {},
      title = app.getName(),
      show = true,
      titleBarStyle = 'default',
    } = options
    this.title = title
    this.looks = {
      opacity: options.opacity ?? 1,
      alwaysOnTop: options.alwaysOnTop ?? false,
      focusable: options.focusable ?? true,
      frame: options.frame ?? true,
      transparent: options.transparent ?? false,
      skipTaskbar: options.skipTaskbar ?? false,
      everyWorkspace: false,
      ignoresMouse: false,
      forwardsMouse: false,
      buttonPosition: options.trafficLightPosition ?? null,
    }
    this.webContents = new WebContents({
      session:
        (page.session as unknown as Session | undefined) ?? session.fromPartition(page.partition ?? ''),
      place: { bounds: this.getBounds(), state: show ? 'normal' : 'minimized' },
      backgroundColor: options.backgroundColor,
      preload: page.preload,
      inFrames: page.nodeIntegrationInSubFrames ?? false,
      isFrameless: options.frame === false || titleBarStyle !== 'default',
    })
    windows.set(this.id, this)
    this.follow(this.webContents)
    app.emit('web-contents-created', createEvent({}), this.webContents)
    app.emit('browser-window-created', createEvent({}), this)
    if (show) this.show()
  }

  private follow(contents: WebContents) {
    contents.once('-first-paint', () => this.emit('ready-to-show'))
    contents.on('page-title-updated', (_event, title: string, isExplicit: boolean) => {
      if (!prevented(this, 'page-title-updated', title, isExplicit)) this.title = title
    })
    contents.on('-shortcut', runShortcut)
    for (const name of ['unresponsive', 'responsive']) contents.on(name, () => this.emit(name))
    contents.once('-closed', () => this.closedOutside())
    this.followUser().catch(() => {})
  }

  private placeNow(): Place {
    const isShown = this.visible && !this.isMinimized()
    const open = this.isFullScreen() ? 'fullscreen' : this.isMaximized() ? 'maximized' : 'normal'
    return { bounds: this.getBounds(), state: isShown ? open : 'minimized' }
  }

  /** Moves the browser's window, and skips outdated places: an animation changes the place 60 times a second. */
  protected placeChanged() {
    this.changes++
    if (!this.isMoving) void this.catchUp()
  }

  private async catchUp() {
    this.isMoving = true
    try {
      const { place } = await this.webContents.page
      for (let done = -1; done !== this.changes && this.alive;) {
        done = this.changes
        await place.move(this.placeNow())
        if (this.wantsKeyboard && this.isFocused()) {
          this.wantsKeyboard = false
          await place.raise()
        }
      }
    } catch {
      // The window was closed during the move.
    }
    this.isMoving = false
  }

  private async followUser() {
    const { place } = await this.webContents.page
    const stop = place.watch(({ bounds, state }) => {
      if (state === 'minimized') return this.minimize()
      this.restore()
      if (state === 'maximized') this.maximize()
      else if (state === 'normal' && this.visible) this.setBounds(bounds)
    })
    if (stop) this.once('closed', stop)
  }

  loadURL(url: string) {
    return this.webContents.loadURL(url)
  }
  loadFile(file: string, options?: LoadFileOptions) {
    return this.webContents.loadFile(file, options)
  }
  reload() {
    this.webContents.reload()
  }
  capturePage() {
    return this.webContents.capturePage()
  }

  show() {
    this.showInactive()
    if (this.looks.focusable) this.focus()
  }
  showInactive() {
    if (this.visible) return
    this.visible = true
    this.placeChanged()
    this.tell('show')
  }
  hide() {
    if (!this.visible) return
    this.visible = false
    this.placeChanged()
    this.tell('hide')
    this.blur()
  }
  isVisible() {
    return this.visible
  }

  focus() {
    if (this.isFocused() || !this.visible || this.isMinimized()) return
    windows.get(focusedId)?.blur()
    focusedId = this.id
    this.wantsKeyboard = true
    this.placeChanged()
    this.tell('focus')
    app.emit('browser-window-focus', createEvent({}), this)
  }
  blur() {
    if (!this.isFocused()) return
    focusedId = 0
    this.tell('blur')
    app.emit('browser-window-blur', createEvent({}), this)
  }
  isFocused() {
    return focusedId === this.id
  }
  override minimize() {
    super.minimize()
    this.blur()
  }

  close() {
    if (this.closing) return
    if (prevented(this, 'close')) return app.closeRefused()
    this.closing = true
    // The window is only destroyed after the page has run its last scripts.
    void this.webContents.closePage().then(() => this.alive && this.destroy())
  }

  /** Called when the browser's own window is gone. The application can't refuse to close it any more. */
  private closedOutside() {
    if (!this.closing) this.emit('close', createEvent({}))
    this.destroy()
  }

  destroy() {
    if (!windows.delete(this.id)) return
    if (this.isFocused()) focusedId = 0
    this.alive = false
    this.webContents.end()
    markDestroyed(this)
    this.emit('closed')
    if (windows.size === 0) app.allWindowsClosed()
  }
  isDestroyed() {
    return !windows.has(this.id)
  }

  getTitle() {
    return this.title
  }
  setTitle(title: string) {
    this.title = title
  }
  setAlwaysOnTop(flag: boolean) {
    this.looks.alwaysOnTop = flag
  }
  isAlwaysOnTop() {
    return this.looks.alwaysOnTop
  }
  setOpacity(opacity: number) {
    this.looks.opacity = Math.min(1, Math.max(0, opacity))
  }
  getOpacity() {
    return this.looks.opacity
  }
  setIgnoreMouseEvents(ignore: boolean, options?: IgnoreMouseEventsOptions) {
    this.looks.ignoresMouse = ignore
    this.looks.forwardsMouse = ignore && (options?.forward ?? false)
  }
  setWindowButtonPosition(position: Point | null) {
    this.looks.buttonPosition = position
  }
  getWindowButtonPosition() {
    return this.looks.buttonPosition
  }
  setVisibleOnAllWorkspaces(visible: boolean) {
    this.looks.everyWorkspace = visible
  }
  setSkipTaskbar(skip: boolean) {
    this.looks.skipTaskbar = skip
  }
  setFocusable(focusable: boolean) {
    this.looks.focusable = focusable
  }
  isFocusable() {
    return this.looks.focusable
  }
  getMediaSourceId() {
    return `window:${this.id}:0`
  }
}

completeClass('BrowserWindow', BrowserWindow)
