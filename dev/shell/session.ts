import { EventEmitter } from 'node:events'
import type { Session as ElectronSession } from 'electron'
import { app } from './app'
import { completeClass } from './missing'
import { createProtocol } from './protocol'
import { shellFetch } from './shell-fetch'
import { createWebRequest } from './web-request'

type Supported = Pick<
  ElectronSession,
  | 'setPermissionRequestHandler'
  | 'setPermissionCheckHandler'
  | 'setDisplayMediaRequestHandler'
  | 'fetch'
  | 'resolveProxy'
  | 'isPersistent'
  | 'getUserAgent'
>

export type PermissionRequestHandler = NonNullable<
  Parameters<ElectronSession['setPermissionRequestHandler']>[0]
>
export type PermissionCheckHandler = NonNullable<Parameters<ElectronSession['setPermissionCheckHandler']>[0]>
export type DisplayMediaHandler = NonNullable<Parameters<ElectronSession['setDisplayMediaRequestHandler']>[0]>

/** The cookies, storage and rules that some pages share. Those of a named partition are lost when the process ends. */
export class Session extends EventEmitter implements Supported {
  readonly protocol = createProtocol()
  readonly webRequest = createWebRequest()
  permissionRequest: PermissionRequestHandler | null = null
  permissionCheck: PermissionCheckHandler | null = null
  displayMedia: DisplayMediaHandler | null = null
  private context: Promise<string> | undefined

  constructor(private readonly partition: string) {
    super()
  }

  /** The browser's id for this session's storage. Undefined for the default session. */
  async contextId() {
    if (this.partition === '') return undefined
    this.context ??= app
      .startBrowser()
      .then(({ browser }) => browser.send('Target.createBrowserContext', { disposeOnDetach: true }))
      .then(({ browserContextId }) => browserContextId)
    return this.context
  }

  setPermissionRequestHandler(handler: PermissionRequestHandler | null) {
    this.permissionRequest = handler
  }
  setPermissionCheckHandler(handler: PermissionCheckHandler | null) {
    this.permissionCheck = handler
  }
  setDisplayMediaRequestHandler(handler: DisplayMediaHandler | null) {
    this.displayMedia = handler
  }

  fetch(input: string | Request, init?: RequestInit) {
    return shellFetch(this, input, init)
  }

  async resolveProxy() {
    return 'DIRECT'
  }
  isPersistent() {
    return this.partition === '' || this.partition.startsWith('persist:')
  }
  getUserAgent() {
    return app.userAgentFallback
  }
}

completeClass('session', Session)

const partitions = new Map<string, Session>()

function fromPartition(name: string) {
  const known = partitions.get(name) ?? new Session(name)
  partitions.set(name, known)
  return known
}

export const session = { fromPartition, defaultSession: fromPartition('') }
export const allSessions = () => [...partitions.values()]
