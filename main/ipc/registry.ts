import type { BrowserWindow, IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import type { PushTypes, RequestTypes, SendTypes } from '../../bridge/channels'
import type { Push } from './push'

/**
 * Who may use a channel, among the frames that show one of the client's own pages; no other frame may use any.
 * anyone: every page. window: a page of some window. window-frame: that page's main frame, no frame inside it.
 * main-window, main-frame: the same for the main window alone. voice-widget: the floating widget's page.
 */
export type SenderRule = 'anyone' | 'window' | 'window-frame' | 'main-window' | 'main-frame' | 'voice-widget'

interface Sender {
  id: number
  contents: WebContents
  /** Null for a page that belongs to no window. */
  window: BrowserWindow | null
}

/** Ends a handler with a sentence that the page shows as it is. */
export function refuse(sentence: string): never {
  throw new Error(sentence)
}

type Unpacked<T> = T extends Promise<infer U> ? U : T

interface RequestHandler<Call extends (...args: never[]) => unknown> {
  from: SenderRule
  /** What a sender outside the rule gets: refused as an invalid window unless this says otherwise. */
  otherwise?: () => ReturnType<Call>
  /** Turns what the page sent into arguments, or refuses it. Left out where a channel takes none. */
  read?: (...args: unknown[]) => Parameters<Call>
  run: (args: Parameters<Call>, sender: Sender) => Unpacked<ReturnType<Call>> | Promise<ReturnType<Call>>
}

interface MessageHandler<Call extends (...args: never[]) => unknown> {
  from: SenderRule
  /** A refusal here, like a sender outside the rule, drops the message. */
  read?: (...args: unknown[]) => Parameters<Call>
  run: (args: Parameters<Call>, sender: Sender) => void
}

interface Windows {
  windowOf(contents: WebContents): BrowserWindow | null
  mainWindow(): BrowserWindow | null
  voiceWidget(): BrowserWindow | null
  all(): BrowserWindow[]
  isAppPage(url: string): boolean
  push: Push
}

export type IpcRegistry = ReturnType<typeof createIpcRegistry>

export function createIpcRegistry(ipcMain: Pick<IpcMain, 'handle' | 'on'>, windows: Windows) {
  function admit(rule: SenderRule, event: IpcMainEvent | IpcMainInvokeEvent): Sender | null {
    // A foreign page that gets into one of our windows finds the bridge there. `senderFrame` is null for a frame that
    // is gone, which may have shown one as well.
    if (!windows.isAppPage(event.senderFrame?.url ?? '')) return null
    const contents = event.sender
    const window = windows.windowOf(contents)
    const isMainFrame = event.senderFrame !== null && event.senderFrame === contents.mainFrame
    const allowed = {
      anyone: true,
      window: window !== null,
      'window-frame': window !== null && isMainFrame,
      'main-window': window !== null && window === windows.mainWindow(),
      'main-frame': window !== null && window === windows.mainWindow() && isMainFrame,
      'voice-widget': window !== null && window === windows.voiceWidget(),
    }[rule]
    return allowed ? { id: contents.id, contents, window } : null
  }

  return {
    push: windows.push,

    handle<Name extends keyof RequestTypes>(channel: Name, handler: RequestHandler<RequestTypes[Name]>) {
      type Args = Parameters<RequestTypes[Name]>
      ipcMain.handle(channel, async (event, ...args: unknown[]) => {
        const sender = admit(handler.from, event)
        if (!sender) return handler.otherwise ? handler.otherwise() : refuse('无效窗口')
        return handler.run(handler.read ? (handler.read(...args) as Args) : ([] as unknown as Args), sender)
      })
    },

    on<Name extends keyof SendTypes>(channel: Name, handler: MessageHandler<SendTypes[Name]>) {
      type Args = Parameters<SendTypes[Name]>
      ipcMain.on(channel, (event, ...args: unknown[]) => {
        const sender = admit(handler.from, event)
        if (!sender) return
        let read: Args
        try {
          read = handler.read ? (handler.read(...args) as Args) : ([] as unknown as Args)
        } catch {
          return
        }
        handler.run(read, sender)
      })
    },

    /** To every open window that shows one of the client's own pages. */
    broadcastToWindows<Name extends keyof PushTypes>(
      channel: Name,
      ...payload: PushTypes[Name] extends void ? [] : [PushTypes[Name]]
    ) {
      for (const window of windows.all())
        if (!window.isDestroyed()) windows.push(window.webContents, channel, ...payload)
    },
  }
}
