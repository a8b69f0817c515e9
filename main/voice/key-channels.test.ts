/*
 * Runs the key handlers together with the real poller and reader, over a fake native module, fake
 * pages and a fake clock. `serve` builds the whole setup; a test then changes the set of held
 * keys, moves the clock by polls of 50 ms and looks at the states sent to a page. Polling starts
 * with `configure`, so tests call it first.
 */
import { EventEmitter } from 'node:events'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { VoiceKeyState } from '../../bridge'
import { registryWithPages } from '../ipc/pages.fixture'
import { registerVoiceKeyHandlers } from './key-channels'
import { createKeyStateReader } from './key-reader'

// The poller runs on `setInterval`, so the clock must be fake before `serve` is used; otherwise
// the tests couldn't step through the polls.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const V = 86

/**
 * `change` is spread over the native functions last, so a test can replace one of them or take it
 * away.
 */
function serve(platform: NodeJS.Platform = 'win32', change: object = {}) {
  const held = new Set<number | string>()
  const native = {
    isKeyDown: vi.fn((code: number) => held.has(code)),
    isMouseDown: (button: number) => held.has(`mouse ${button}`),
    canReadKeys: vi.fn(() => true),
    requestKeyAccess: vi.fn(),
    ...change,
  }
  // Answers only to the exact file name for the platform, so a wrong path in the reader would show
  // up as "unavailable".
  const load = (file: string) =>
    file === path.join('resources', `keystate-${platform}.node`) ? native : null
  const { registry, pages, call, callAs } = registryWithPages()
  // One emitter plays both the app and the power monitor. Their event names differ, so the two
  // don't mix.
  const system = new EventEmitter()
  const openExternal = vi.fn(async () => {})
  const reader = createKeyStateReader({ platform, resources: 'resources', load })
  registerVoiceKeyHandlers(registry, {
    platform,
    reader,
    app: system as never,
    powerMonitor: system as never,
    openExternal,
  })

  const told = (page: 'main' | 'other' = 'main') =>
    pages[page].contents.send.mock.calls.map(([, state]) => state as VoiceKeyState)
  /** Presses or releases a key. Returns whether the page is told "pressed" at the next poll. */
  function poll(key: number | string, isDown: boolean) {
    held[isDown ? 'add' : 'delete'](key)
    vi.advanceTimersByTime(50)
    return told().at(-1)!.pressed
  }
  const configure = (code: string | null) => call('voice-key:configure', code)
  return { held, native, pages, call, callAs, system, openExternal, told, poll, configure }
}

test.each([
  ['win32', 'KeyV', V],
  ['darwin', 'KeyV', 9],
  ['darwin', 'KeyA', 0],
  ['darwin', 'Digit9', 25],
  ['win32', 'F12', 123],
  ['darwin', 'F12', 111],
  ['win32', 'MouseLeft', 'mouse 0'],
  ['darwin', 'MouseBack', 'mouse 3'],
] as const)('on %s, %s held from before counts only once it was let go', async (platform, code, key) => {
  const { held, configure, poll } = serve(platform)
  held.add(key)
  expect(await configure(code)).toEqual({ reply: { code, pressed: false, availability: 'ready' } })
  // The first `true` is the old hold, which doesn't count. The `false` arms the poller, so the
  // next two polls report a press.
  expect([true, false, true, true, false].map((isDown) => poll(key, isDown))).toEqual([
    false,
    false,
    true,
    true,
    false,
  ])
})

test.each([
  ['another system', 'linux', {}],
  ['a module that lacks a function', 'win32', { isMouseDown: undefined }],
  ['a module that throws', 'win32', { canReadKeys: () => JSON.parse('') }],
  ['a key that cannot be read', 'win32', { isKeyDown: () => JSON.parse('') }],
] as const)('%s: unavailable', async (_case, platform, change) => {
  // The last case passes the availability check and fails at the first poll. That poll runs inside
  // `configure`, so the reply already shows the failure.
  expect(await serve(platform, change).configure('KeyV')).toMatchObject({
    reply: { availability: 'unavailable' },
  })
})

test('a locked or sleeping machine sends nothing until both are over and the key was let go', async () => {
  const { configure, poll, system, told } = serve()
  await configure('KeyV')
  expect(poll(V, true)).toBe(true)
  system.emit('lock-screen')
  expect(told().at(-1)!.pressed).toBe(false)
  system.emit('suspend')
  system.emit('resume')
  // `resume` ends only the suspend. The lock still pauses the poller, so letting go and pressing
  // again doesn't arm it.
  expect([poll(V, false), poll(V, true)]).toEqual([false, false])
  system.emit('unlock-screen')
  // V is still held at the unlock, so one poll must see it up before a press counts.
  expect([poll(V, true), poll(V, false), poll(V, true)]).toEqual([false, false, true])
})

test('macOS: asking opens the settings while access is missing, and a grant is seen within a second', async () => {
  const { configure, native, call, openExternal, told } = serve('darwin')
  native.canReadKeys.mockReturnValue(false)
  expect(await configure('KeyV')).toMatchObject({ reply: { availability: 'permission-required' } })
  await call('voice-key:request-access')
  native.canReadKeys.mockReturnValue(true).mockClear()
  vi.advanceTimersByTime(1000)
  // 1000 ms are 20 polls, and the availability is read again at the 20th, hence a single call
  // since `mockClear`.
  expect([told().at(-1)!.availability, native.canReadKeys.mock.calls.length]).toEqual(['ready', 1])
  await call('voice-key:request-access')
  expect(native.requestKeyAccess).toHaveBeenCalledTimes(2)
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('Privacy_ListenEvent'))
})

test('each window hears of its own key at every poll', async () => {
  const { configure, callAs, told } = serve()
  await configure('KeyV')
  await callAs('other', 'voice-key:configure', 'Space')
  vi.advanceTimersByTime(200)
  // The null comes from the stop at the start of `configure`. Its own immediate poll and the 4
  // polls in 200 ms make 5.
  expect(told().map(({ code }) => code)).toEqual([null, ...Array(5).fill('KeyV')])
  expect(told('other').map(({ code }) => code)).toEqual([null, ...Array(5).fill('Space')])
})

type Served = ReturnType<typeof serve>
const navigate = (isMainFrame: boolean, isSameDocument: boolean) => (served: Served) =>
  served.pages.main.contents.emit('did-start-navigation', { isMainFrame, isSameDocument })
// The number is the count of timers left: 0 if the event ended the polling, 1 if the page lives on
// and keeps its key.
test.each<[string, (served: Served) => unknown, number]>([
  ['no key', ({ configure }) => configure(null), 0],
  ['a reload', navigate(true, false), 0],
  ['a crash', ({ pages }) => pages.main.contents.emit('render-process-gone'), 0],
  ['a closed window', ({ pages }) => pages.main.contents.emit('destroyed'), 0],
  ['the quit', ({ system }) => system.emit('will-quit'), 0],
  ['another route', navigate(true, true), 1],
  ["an inner frame's load", navigate(false, false), 1],
])('polling after %s', async (_case, happen, timers) => {
  const served = serve()
  await served.configure('KeyV')
  await happen(served)
  expect(vi.getTimerCount()).toBe(timers)
})
