import { EventEmitter } from 'node:events'
import type { IpcMain, IpcMainInvokeEvent } from 'electron'
import type { WebFrameMain } from './frames'
import { complete } from './missing'
import type { FromPage } from './page/messages'
import { answers } from './permissions'
import type { WebContents } from './web-contents'

type Handler = Parameters<IpcMain['handle']>[1]

const handlers = new Map<string, Handler>()

class IpcMainStandIn
  extends EventEmitter
  implements Pick<IpcMain, 'handle' | 'handleOnce' | 'removeHandler'>
{
  handle(channel: string, handler: Handler) {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    handlers.set(channel, handler)
  }

  handleOnce(channel: string, handler: Handler) {
    this.handle(channel, (event, ...args) => {
      this.removeHandler(channel)
      return handler(event, ...args)
    })
  }

  removeHandler(channel: string) {
    handlers.delete(channel)
  }
}

export const ipcMain = complete('ipcMain', new IpcMainStandIn())

function createIpcEvent(contents: WebContents, frame: WebFrameMain) {
  const event = {
    type: 'frame',
    sender: contents,
    // Null if the frame is gone by now, so that a handler which checks the sender refuses the message.
    get senderFrame() {
      return frame.detached ? null : frame
    },
    frameId: frame.routingId,
    processId: frame.processId,
    ports: [],
    reply: (channel: string, ...args: unknown[]) => contents.post(frame, { type: 'message', channel, args }),
  }
  return event as unknown as IpcMainInvokeEvent
}

/** Handles a message from a page's bridge script: emits it as an event, or answers it. */
export function receive(
  contents: WebContents,
  frame: WebFrameMain,
  message: Extract<FromPage, { type: 'invoke' | 'send' | 'ask' }>,
) {
  if (message.type === 'send') ipcMain.emit(message.channel, createIpcEvent(contents, frame), ...message.args)
  else void answer(contents, frame, message)
}

type Question = Extract<FromPage, { type: 'invoke' | 'ask' }>

async function answer(contents: WebContents, frame: WebFrameMain, message: Question) {
  const { id } = message
  const reply = (outcome: { result: unknown } | { error: string }) => {
    if (!contents.isDestroyed()) contents.post(frame, { type: 'reply', id, ...outcome })
  }
  try {
    reply({ result: await run(contents, frame, message) })
  } catch (error) {
    if (message.type === 'invoke') console.error(`Error occurred in handler for '${message.channel}':`, error)
    reply({ error: String(error) })
  }
}

function run(contents: WebContents, frame: WebFrameMain, message: Question) {
  if (message.type === 'ask') {
    const find = answers[message.question] as (frame: WebFrameMain, ...args: unknown[]) => unknown
    return find(frame, ...message.args)
  }
  const handler = handlers.get(message.channel)
  if (!handler) {
    const error = new Error(`No handler registered for '${message.channel}'`)
    // The stack isn't logged, because all its lines would be from this file and explain nothing.
    error.stack = String(error)
    throw error
  }
  return handler(createIpcEvent(contents, frame), ...message.args)
}
