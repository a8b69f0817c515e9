import type { BrowserWindow, IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import type { PushTypes, RequestTypes, SendTypes } from '../../bridge/channels'
import type { Push } from './push'

/**
 * Which frames may use a channel. All of them must show one of the client's own pages. anyone: every such frame.
 * window: every frame of a page in a window. window-frame: only the main frame of a page in a window. main-window,
 * main-frame: the same two for the main window alone. voice-widget: the page of the floating widget.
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
  /** The reply to a sender that the rule doesn't allow. Default: the request is refused as from an invalid window. */
  otherwise?: () => ReturnType<Call>
  /** Checks what the page has sent and returns the arguments, or refuses. Missing for channels without arguments. */
  read?: (...args: unknown[]) => Parameters<Call>
  run: (args: Parameters<Call>, sender: Sender) => Unpacked<ReturnType<Call>> | Promise<ReturnType<Call>>
}

interface MessageHandler<Call extends (...args: never[]) => unknown> {
  from: SenderRule
  /** Checks the arguments. If it refuses them, the message is dropped. */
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
    // A foreign page that gets into one of the client's windows has the bridge, too. `senderFrame` is null if the frame
    // is gone. It may have shown a foreign page, so it is refused as well.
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

    /** Sends a message to every open window that shows one of the client's own pages. */
    broadcastToWindows<Name extends keyof PushTypes>(
      channel: Name,
      ...payload: PushTypes[Name] extends void ? [] : [PushTypes[Name]]
    ) {
      for (const window of windows.all())
        if (!window.isDestroyed()) windows.push(window.webContents, channel, ...payload)
    },
  }
}
