import { EventEmitter } from 'node:events'
import type { WebFrameMain as ElectronFrame } from 'electron'
import type { Protocol } from './cdp'
import { completeClass } from './missing'
import type { WebContents } from './web-contents'

type Supported = Pick<
  ElectronFrame,
  | 'url'
  | 'name'
  | 'origin'
  | 'detached'
  | 'isDestroyed'
  | 'routingId'
  | 'processId'
  | 'executeJavaScript'
  | 'send'
>

let count = 0

/** A page's main frame, or a frame inside it. It stays the same object when the frame loads another document. */
export class WebFrameMain extends EventEmitter implements Supported {
  readonly routingId = ++count
  readonly processId = 1
  url = ''
  name = ''
  origin = 'null'
  detached = false
  /** The ids of the page's own script world and the bridge's in the present document. Null until they exist. */
  worlds: { page: number | null; bridge: number | null } = { page: null, bridge: null }

  constructor(
    readonly contents: WebContents,
    readonly parent: WebFrameMain | null,
    /** The browser's id. Empty for a new window's main frame until the browser has created the page. */
    public browserId = '',
  ) {
    super()
    if (browserId) frames.set(browserId, this)
  }

  appear(id: string) {
    this.browserId = id
    frames.set(id, this)
  }

  get top(): WebFrameMain {
    return this.parent?.top ?? this
  }

  get frames(): WebFrameMain[] {
    return [...frames.values()].filter((frame) => frame.parent === this)
  }

  isDestroyed() {
    return this.detached
  }

  navigated({ url, urlFragment = '', name = '' }: Protocol.Page.Frame) {
    this.url = url + urlFragment
    this.name = name
    // For file pages, `URL` would return the origin "null", but the shell uses "file://".
    this.origin = url.startsWith('file:') ? 'file://' : URL.canParse(url) ? new URL(url).origin : 'null'
  }

  async executeJavaScript(code: string, userGesture = false) {
    return this.contents.evaluate(this, code, userGesture)
  }

  send(channel: string, ...args: unknown[]) {
    this.contents.post(this, { type: 'message', channel, args })
  }

  detach() {
    for (const frame of this.frames) frame.detach()
    this.detached = true
    frames.delete(this.browserId)
  }
}

completeClass('WebFrameMain', WebFrameMain)

/** All frames that still exist, by the browser's id for them. */
export const frames = new Map<string, WebFrameMain>()
