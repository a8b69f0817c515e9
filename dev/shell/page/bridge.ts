import type { ContextBridge, IpcRenderer } from 'electron'
import { decode, encode } from '../clone'
import { watchDragRegions } from './drag-regions'
import { watchContextMenu, watchKeys } from './input'
import { createIpcRenderer } from './ipc-renderer'
import { bridgeWorld, sendName, type FromPage, type ToPage } from './messages'
import { watchTitle } from './title'
import { createWire } from './wire'

type Preload = (
  require: (name: string) => unknown,
  module: { exports: object },
  exports: object,
  process: object,
) => void

declare global {
  var vostralaShellReceive: (text: string) => void
}

/** Runs in the bridge's world before the page's scripts. In inner frames, `preload` runs only if `inFrames` is set. */
export function start(
  facts: { platform: string; arch: string; inFrames: boolean; isFrameless: boolean; preload: string },
  preload?: Preload,
) {
  const toMain = (globalThis as unknown as Record<string, (text: string) => void>)[sendName]!
  const post = (message: FromPage) => toMain(encode(message))
  const { ipcRenderer, ask, receive } = createIpcRenderer(post)
  globalThis.vostralaShellReceive = (text) => receive(decode(text) as ToPage)

  const port = document.createElement('i')
  dispatchEvent(new MouseEvent(bridgeWorld, { relatedTarget: port }))
  const wire = createWire(port, 'to-bridge', 'to-page')
  wire.serve(ask as (...args: unknown[]) => unknown)
  if (facts.isFrameless) watchDragRegions()
  watchKeys(post)
  watchContextMenu(post)

  const isMainFrame = window.top === window
  if (isMainFrame) watchTitle(post)

  if (!preload || !(isMainFrame || facts.inFrames)) return
  const contextBridge = {
    exposeInMainWorld: (key: string, api: unknown) => void wire.first(key, api),
  } satisfies Pick<ContextBridge, 'exposeInMainWorld'>
  const shell = {
    contextBridge: lacking('contextBridge', contextBridge),
    ipcRenderer: lacking('ipcRenderer', ipcRenderer satisfies Partial<Record<keyof IpcRenderer, unknown>>),
  }
  const module = { exports: {} }
  try {
    preload(
      (name) => {
        if (name === 'electron') return lacking('electron', shell)
        throw new Error(`module not found: ${name}`)
      },
      module,
      module.exports,
      {
        platform: facts.platform,
        arch: facts.arch,
        type: 'renderer',
        sandboxed: true,
        contextIsolated: true,
      },
    )
  } catch (error) {
    console.error(`Unable to load preload script: ${facts.preload}`)
    console.error(error)
    post({
      type: 'preload-error',
      text: error instanceof Error ? (error.stack ?? error.message) : String(error),
    })
  }
}

function lacking<T extends object>(name: string, module: T): T {
  return new Proxy(module, {
    get(target, key, receiver) {
      if (typeof key === 'symbol' || key in target || key === 'then')
        return Reflect.get(target, key, receiver)
      throw new Error(`The stand-in shell has no ${name}.${key}: add it in dev/shell/page`)
    },
  })
}
