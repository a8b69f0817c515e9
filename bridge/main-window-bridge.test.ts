import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { IpcChannels } from './channels'
import { createMainWindowBridge } from './main-window-bridge'

function bridgeWith(reply: () => Promise<unknown> = async () => {}) {
  const transport = Object.assign(new EventEmitter(), {
    invoke: vi.fn((_channel: string, ..._args: unknown[]) => reply()),
    send: vi.fn(),
  })
  return { transport, bridge: createMainWindowBridge(transport) }
}

test('every channel of the table is reached by one method, and the download by two', () => {
  const { transport, bridge } = bridgeWith()
  for (const group of Object.values(bridge))
    for (const method of Object.values(group) as ((callback: () => void) => unknown)[]) method(() => {})
  const called = [...transport.invoke.mock.calls, ...transport.send.mock.calls].map(([channel]) => channel)
  expect([...called, ...transport.eventNames()].toSorted()).toEqual(
    [...Object.values(IpcChannels), 'update:download'].toSorted(),
  )
})

test.each([
  ["Error invoking remote method 'prefs:get': Error: 无效窗口", '无效窗口'],
  ["Error invoking remote method 'prefs:get': TypeError: Error: twice", 'Error: twice'],
  ['An object could not be cloned.', 'An object could not be cloned.'],
])('the failure %j reaches the page as %j', async (raised, read) => {
  const { bridge } = bridgeWith(() => Promise.reject(new Error(raised)))
  await expect(bridge.prefs.get()).rejects.toThrow(new Error(read))
})

test('a subscription hears the payload alone, and ends without touching another', () => {
  const { transport, bridge } = bridgeWith()
  const heard = vi.fn()
  const stop = bridge.tray.onCommand(heard)
  bridge.tray.onCommand(heard)
  stop()
  stop()
  transport.emit('tray:command', { sender: transport }, 'toggle-mic')
  expect(heard.mock.calls).toEqual([['toggle-mic']])
})

test('the widget’s news travel as one record; only the internal download names a channel', () => {
  const { transport, bridge } = bridgeWith()
  bridge.voiceWidget.update([], true, false)
  // A page may use `download` as a click handler. It is then called with the event, which must not reach the channel.
  void (bridge.update.download as (event: unknown) => unknown)({ type: 'click' })
  void bridge.update.downloadInternal()
  expect(transport.send.mock.calls).toEqual([
    ['voice-widget:update', { people: [], connected: true, roomJoined: false }],
  ])
  expect(transport.invoke.mock.calls).toEqual([['update:download'], ['update:download', 'internal']])
})
