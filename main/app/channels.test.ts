import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import * as electron from 'electron'
import { afterAll, afterEach, describe, expect, test, vi } from 'vitest'
import { initialOverlayState, type RepairResult } from '../../bridge'
import {
  IpcChannels,
  NotificationCardChannels,
  VoiceWidgetChannels,
  type PushTypes,
} from '../../bridge/channels'
import * as receipts from '../diagnostics/records/repair-receipt-store'
import { registryWithPages } from '../ipc/pages.fixture'
import type { IpcRegistry, SenderRule } from '../ipc/registry'
import { abandonWrites } from '../system/write-json'
import { outsiderOutcome, senderRules, wrongRequests } from './channel-rules.fixture'
import { serveChannels } from './channels'
import { createServices } from './services'

const folder = mkdtempSync(path.join(tmpdir(), 'vostrala-channels-'))
electron.app.setPath('userData', folder)
const started: ReturnType<typeof createServices>[] = []
afterAll(async () => {
  // The clients may still be saving their preferences. These writes end first, or the folder couldn't be removed.
  for (const { preferences } of started) preferences.flushPreferences()
  await abandonWrites(() => true)
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
})
afterEach(() => {
  vi.restoreAllMocks()
  for (const shared of [electron.app, electron.powerMonitor, electron.screen]) shared.removeAllListeners()
})

/** Serves all channels of the client, with its real services. */
function serve(adapt = (registry: IpcRegistry) => registry) {
  const surroundings = registryWithPages()
  const services = createServices(() => ({ kind: 'preview', rendererUrl: null }))
  started.push(services)
  const runHelperRepair = vi.spyOn(services.overlays, 'runHelperRepair')
  const { diagnostics } = serveChannels(adapt(surroundings.registry), {
    services,
    errors: { captureMainError: vi.fn() } as never,
    menu: { updateAppMenu: vi.fn() },
    quitPath: { prepareInstall: async () => true, onInstallFailed() {}, onInstallUnwanted() {} },
  })
  diagnostics.stop()
  return { ...surroundings, services, diagnostics, runHelperRepair }
}

describe('senders', () => {
  // Only the check of the sender is real here. The real handlers would quit the client, open dialogs or load pages.
  const run = vi.fn(() => 'ran')
  const { requests, messages, senderNames, callAs } = serve((registry) => ({
    ...registry,
    handle: (channel, handler) => registry.handle(channel, { ...handler, read: undefined, run } as never),
    on: (channel, handler) => registry.on(channel, { ...handler, read: undefined, run }),
  }))
  const ours = senderNames.filter((name) => name !== 'foreign frame in main' && name !== 'gone frame of main')
  const admitted: Record<SenderRule, typeof senderNames> = {
    anyone: ours,
    window: ours.filter((name) => name !== 'windowless'),
    'window-frame': ['main', 'other', 'widget'],
    'main-window': ['main', 'frame in main'],
    'main-frame': ['main'],
    'voice-widget': ['widget'],
  }
  const rules = Object.entries(senderRules).flatMap(([rule, channels]) =>
    channels.map((channel) => [channel, rule as SenderRule] as const),
  )

  test('every channel has a handler and a rule, or is a push', () => {
    const served = [...requests.keys(), ...messages.keys()]
    const tables = [IpcChannels, NotificationCardChannels, VoiceWidgetChannels]
    const names = tables.flatMap((table) => Object.values(table) as string[])
    expect(served.toSorted()).toEqual(rules.map(([channel]) => channel).toSorted())
    expect(names.filter((name) => !served.includes(name)).toSorted()).toEqual([
      'app:system-resumed',
      'catalog:changed',
      'deeplink:open',
      'notification-card:state',
      'overlay:repair-progress',
      'overlay:report',
      'overlay:state-changed',
      'overlay:trace',
      'social:navigate',
      'tray:command',
      'update:state-changed',
      'voice-key:state',
      'voice-widget:request',
      'voice-widget:state',
      'window:maximized-changed',
      'window:visibility',
    ] satisfies (keyof PushTypes)[])
  })

  test.each(rules)('%s: %s', async (channel, rule) => {
    for (const sender of senderNames) {
      run.mockClear()
      const outcome = await callAs(sender, channel)
      const isAdmitted = admitted[rule].includes(sender)
      expect(run.mock.calls.length, sender).toBe(isAdmitted ? 1 : 0)
      if (isAdmitted) continue
      expect(outcome, sender).toEqual(requests.has(channel) ? outsiderOutcome(channel) : { reply: undefined })
    }
  })
})

describe('arguments', () => {
  const { call } = serve()
  test.each(wrongRequests)('%s with %j: %s', async (channel, args, sentence) => {
    expect(await call(channel, ...args)).toBe(sentence)
  })
})

test('a room network, a repair, a network test and deep diagnostics keep out of each other', async () => {
  const { call, services, diagnostics, runHelperRepair } = serve()
  const room = { roomId: '7', lease: { provider: 'mock' } }
  const want = vi.spyOn(services.overlays.roomOverlay, 'want')

  const isTesting = vi.spyOn(diagnostics.networkTests, 'busy').mockReturnValue(true)
  // A network test that only uploads its report is still busy, but no longer holds the network. A room may start.
  want.mockReturnValueOnce(initialOverlayState)
  expect(await call('overlay:want', room)).toEqual({ reply: initialOverlayState })
  want.mockClear()
  const holdsNetwork = vi.spyOn(diagnostics.networkTests, 'holdsNetwork').mockReturnValue(true)
  expect(await call('overlay:want', room)).toBe('请先结束联网测试，再进入房间')
  expect(await call('overlay:repair-helper', 'room')).toBe('请等待联网测试完成')
  expect(await call('app:deep-start', {})).toBe('请等待联网测试完成')
  isTesting.mockRestore()
  holdsNetwork.mockRestore()

  const isDiagnosing = vi.spyOn(diagnostics.deepDiagnostics, 'busy').mockReturnValue(true)
  expect(await call('app:network-test-start')).toBe('请先停止深度诊断')
  isDiagnosing.mockRestore()

  runHelperRepair.mockReturnValue(new Promise<RepairResult>(() => {}))
  void call('overlay:repair-helper', 'room')
  expect(
    await Promise.all([
      call('overlay:want', room),
      call('app:network-test-start'),
      call('overlay:repair-helper', 'room'),
    ]),
  ).toEqual(['请等待组网服务修复完成', '请等待组网服务修复完成', '正在修复组网服务，请等待完成'])
  expect(want).not.toHaveBeenCalled()
  expect(await call('overlay:want', null)).toMatchObject({ reply: { phase: 'off' } })
})

test('what a page started ends with it: a network test with its document, the others with its window', async () => {
  const { call, pages, diagnostics } = serve()
  const { id } = pages.main.contents
  const ends = [
    vi.spyOn(diagnostics.networkTests, 'cancel'),
    vi.spyOn(diagnostics.deepDiagnostics, 'cancel'),
    vi.spyOn(diagnostics.stewardRepair, 'close').mockRejectedValue(new Error('offline')),
  ]
  for (const _time of ['first', 'second'])
    for (const channel of ['app:network-test-start', 'app:deep-start', 'steward-repair:read'] as const)
      await call(channel)
  const after = async (event: string, details?: object) => {
    pages.main.contents.emit(event, details)
    await new Promise(setImmediate)
    return ends.map(({ mock }) => mock.calls.length)
  }
  expect(await after('did-start-navigation', { isMainFrame: false })).toEqual([0, 0, 0])
  expect(await after('did-start-navigation', { isMainFrame: true })).toEqual([1, 0, 0])
  expect(await after('render-process-gone')).toEqual([2, 0, 0])
  expect(await after('destroyed')).toEqual([3, 1, 1])
  for (const end of ends) expect(end).toHaveBeenLastCalledWith(id)
})

test('a repair is written on its receipt and told to the page that asked alone', async () => {
  const receipt = { progress: vi.fn(), finish: vi.fn() }
  const begin = vi.fn(async () => receipt)
  const { createRepairReceiptStore } = receipts
  vi.spyOn(receipts, 'createRepairReceiptStore').mockImplementation((deps) => ({
    ...createRepairReceiptStore(deps),
    begin,
  }))
  const { callAs, pages, runHelperRepair } = serve()
  const step = { operationId: 'op', stage: 'elevation', state: 'running' } as const
  const repaired: RepairResult = { ok: true, stage: 'handshake' }

  runHelperRepair.mockRejectedValueOnce(Object.assign(new Error('修复失败'), { code: 'EPERM' }))
  expect(await callAs('other', 'overlay:repair-helper', 'elsewhere')).toBe('修复失败')
  runHelperRepair.mockImplementationOnce(async (onProgress) => (onProgress?.(step), repaired))
  expect(await callAs('other', 'overlay:repair-helper', 'profile')).toEqual({ reply: repaired })

  expect(begin.mock.calls.flat()).toEqual(['unknown', 'profile'])
  expect(receipt.progress.mock.calls.flat()).toEqual([step])
  expect(receipt.finish.mock.calls.flat()).toEqual([
    { ok: false, stage: 'client', errorCode: 'EPERM' },
    repaired,
  ])
  expect(pages.other.contents.send.mock.calls).toEqual([['overlay:repair-progress', step]])
  expect(pages.main.contents.send).not.toHaveBeenCalled()
})

test('a page changes its preferences, but neither the update channel nor what is started as a game', async () => {
  const { call, services } = serve()
  const applied = vi.spyOn(services.voiceWidget, 'applyVoiceWidgetPrefs').mockImplementation(() => {})
  const patch = { updateChannel: 'beta', gamePaths: { isles: '/bin/sh' }, voiceWidget: { enabled: true } }
  const { reply } = (await call('prefs:set', patch)) as { reply: any }
  expect([reply.updateChannel, reply.gamePaths, reply.voiceWidget.enabled]).toEqual(['public', {}, true])
  expect(applied).toHaveBeenCalledWith(reply.voiceWidget)
})

test.each([
  ['10.0.0.300', '10.0.0.300'],
  ['fe80::1', null],
])('the quality anchor %s counts as %s', async (given, taken) => {
  const { call, services } = serve()
  const setQualityAnchor = vi.spyOn(services.overlays.roomOverlay, 'setQualityAnchor')
  await call('overlay:quality-anchor', 7, given)
  expect(setQualityAnchor).toHaveBeenCalledWith('7', taken)
})

test.each([
  ['7', '7'],
  ['007', null],
  ['../me', null],
])('the tray’s room %j is the seat to give back: %s', async (id, seat) => {
  const { call, services } = serve()
  await call('tray:state', { room: { id: '3', name: '房间' } })
  await call('tray:state', { room: { id, name: '房间' } })
  expect(services.seat.trayRoomId()).toBe(seat)
})
