import { EventEmitter } from 'node:events'
import type { BrowserWindow, IpcMain, WebContents } from 'electron'
import { vi } from 'vitest'
import type { RequestTypes, SendTypes } from '../../bridge/channels'
import { createPush } from './push'
import { createIpcRegistry } from './registry'

/** Tests use this type for the names of channels, so that a test with a renamed channel doesn't compile. */
export type ServedChannel = keyof RequestTypes | keyof SendTypes

type Listener = (event: unknown, ...args: unknown[]) => unknown

const OWN_PAGE = 'file:///client/index.html'
const isAppPage = (url: string) => url === OWN_PAGE

let count = 0

function createPage(hasWindow: boolean) {
  const contents = Object.assign(new EventEmitter(), {
    id: ++count,
    mainFrame: { url: OWN_PAGE },
    isDestroyed: (): boolean => false,
    send: vi.fn(),
  })
  const window = hasWindow ? { webContents: contents, isDestroyed: () => false } : null
  return { contents, window: window as BrowserWindow | null }
}

/** Creates a registry and a page of every kind. The returned functions call a channel as one of these pages. */
export function registryWithPages() {
  const pages = {
    main: createPage(true),
    other: createPage(true),
    widget: createPage(true),
    windowless: createPage(false),
  }
  const from = ({ contents }: typeof pages.main, senderFrame: object | null = contents.mainFrame) => ({
    sender: contents,
    senderFrame,
  })
  const senders = {
    main: from(pages.main),
    'frame in main': from(pages.main, { url: OWN_PAGE }),
    'foreign frame in main': from(pages.main, { url: 'https://elsewhere.test/' }),
    'gone frame of main': from(pages.main, null),
    other: from(pages.other),
    'frame in other': from(pages.other, { url: OWN_PAGE }),
    widget: from(pages.widget),
    windowless: from(pages.windowless),
  }
  const requests = new Map<string, Listener>()
  const messages = new Map<string, Listener>()
  const ipcMain = { handle: requests.set.bind(requests), on: messages.set.bind(messages) }
  const all = Object.values(pages)
  const registry = createIpcRegistry(ipcMain as unknown as IpcMain, {
    windowOf: (contents) =>
      all.find((page) => (page.contents as unknown as WebContents) === contents)!.window,
    mainWindow: () => pages.main.window,
    voiceWidget: () => pages.widget.window,
    all: () => all.flatMap(({ window }) => window ?? []),
    isAppPage,
    push: createPush(isAppPage),
  })

  /** Gives the reply or throws, as the page's bridge does. */
  async function askAs(sender: keyof typeof senders, channel: ServedChannel, ...args: unknown[]) {
    return (requests.get(channel) ?? messages.get(channel))!(senders[sender], ...args)
  }

  /** Gives the reply, or the sentence of the refusal. */
  async function callAs(...call: Parameters<typeof askAs>) {
    try {
      return { reply: await askAs(...call) }
    } catch (error) {
      return (error as Error).message
    }
  }

  return {
    registry,
    pages,
    senderNames: Object.keys(senders) as (keyof typeof senders)[],
    requests,
    messages,
    askAs,
    ask: (channel: ServedChannel, ...args: unknown[]) => askAs('main', channel, ...args),
    callAs,
    call: (channel: ServedChannel, ...args: unknown[]) => callAs('main', channel, ...args),
  }
}
