/*
 * Sends room updates and preference changes to the voice widget and checks the bounds, visibility
 * and state that reach a fake window. `start` wires the service to the fakes and must run before
 * `tell`, which goes through the channel handlers, and `choose`. Time is fake: `pass` runs the
 * timers and, even with 0 ms, lets promises settle. The fakes and the tests share the variables
 * below, which are reset before a test.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindowConstructorOptions, Point, Rectangle } from 'electron'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { VoiceWidgetPrefs, VoiceWidgetState } from '../../../bridge'
import { record } from '../../../dev/shell/record'
import { screen } from '../../../dev/shell/screen'
import { registryWithPages } from '../../ipc/pages.fixture'
import { createPush } from '../../ipc/push'
import { createScreenAccess } from '../screen-permission'
import { createVoiceWidget, type VoiceWidget } from '.'
import { serveVoiceWidget } from './channels'

/**
 * The windows that still exist, the main one included. A fake counts as destroyed once it has left
 * this list.
 */
let windows: FakeWindow[]

class FakeWindow extends EventEmitter {
  bounds: Rectangle
  opacity = 1
  isShown = false
  type: string | undefined
  isOnEveryDesktop = false
  state: VoiceWidgetState | undefined
  webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler() {},
    isDestroyed: () => this.isDestroyed(),
    send: (_channel: string, state: VoiceWidgetState) => void (this.state = state),
  })

  constructor({ x = 0, y = 0, width = 0, height = 0, type }: BrowserWindowConstructorOptions = {}) {
    super()
    this.bounds = { x, y, width, height }
    this.type = type
    windows.push(this)
  }
  /**
   * The load ends in a later microtask, when `createVoiceWidgetWindow` has already returned its
   * window to the owner.
   */
  loadFile = () => Promise.resolve().then(() => void this.webContents.emit('did-finish-load'))
  getBounds = () => this.bounds
  setBounds(bounds: Partial<Rectangle>) {
    this.bounds = { ...this.bounds, ...bounds }
    this.emit('move')
  }
  setOpacity = (opacity: number) => void (this.opacity = opacity)
  setIgnoreMouseEvents() {}
  setVisibleOnAllWorkspaces = (isOn: boolean) => void (this.isOnEveryDesktop = isOn)
  showInactive = () => void (this.isShown = true)
  hide = () => void (this.isShown = false)
  isVisible = () => this.isShown
  isDestroyed = () => !windows.includes(this)
  destroy() {
    windows = windows.filter((window) => window !== this)
    this.emit('closed')
  }
}

let widget: VoiceWidget
let main: FakeWindow
let prefs: VoiceWidgetPrefs
let place: Point | null
let quitting: boolean
let call: ReturnType<typeof registryWithPages>['call']
/** The grey of the whole screen, from 0 to 255. */
let backdrop: number
const getSources = vi.fn()

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const shown = () => windows.find((window) => window !== main)!
const person = (userId: number, speaking = false) => ({ userId, name: '林小满', avatarUrl: '', speaking })
const tell = (people: unknown[], more = {}) =>
  call('voice-widget:update', { people, connected: true, roomJoined: true, ...more })

async function choose(change: Partial<VoiceWidgetPrefs>) {
  widget.applyVoiceWidgetPrefs((prefs = { ...prefs, ...change }))
  await pass()
}

async function start(chosen: Partial<VoiceWidgetPrefs> = {}, platform: NodeJS.Platform = 'win32') {
  prefs = { enabled: true, hideWhenSilent: false, clickThrough: false, transparent: false, ...chosen }
  const desktopCapturer = { getSources }
  widget = createVoiceWidget({
    electron: { BrowserWindow: FakeWindow, screen, desktopCapturer } as never,
    platform,
    profile: () => ({ kind: 'production', rendererUrl: null }),
    screenAccess: createScreenAccess({
      platform,
      desktopCapturer,
      systemPreferences: { getMediaAccessStatus: () => 'denied' },
      openExternal: async () => {},
    }),
    push: createPush(() => true),
    preferences: {
      getPreferences: () => ({ theme: 'dark', voiceWidget: prefs }) as never,
      savePreferences: (patch) => (prefs = patch.voiceWidget!) as never,
      savePending() {},
      getVoiceWidgetPosition: () => place,
      setVoiceWidgetPosition: (next) => void (place = next),
    },
    isQuitting: () => quitting,
  })
  const pages = registryWithPages()
  serveVoiceWidget(pages.registry, widget)
  call = pages.call
  widget.initVoiceWidget(main as never)
  await pass()
}

beforeEach(() => {
  // The toggle gesture and the sampler read `performance.now()`, so the fake clock must drive that
  // as well as the timers.
  vi.useFakeTimers()
  windows = []
  main = new FakeWindow()
  place = null
  quitting = false
  backdrop = 0
  record.cursor = { x: 0, y: 0 }
  getSources.mockReset().mockImplementation(async () => {
    // `backdrop` is read at the capture, so a test can change the scene between two samples. The
    // alpha of 255 is needed, because a pixel below 250 isn't measured.
    const pixels = Buffer.alloc(320 * 180 * 4, Buffer.from([backdrop, backdrop, backdrop, 255]))
    const thumbnail = {
      isEmpty: () => false,
      getSize: () => ({ width: 320, height: 180 }),
      toBitmap: () => pixels,
    }
    return [{ display_id: '1', thumbnail }]
  })
})
afterEach(() => {
  main.destroy()
  // Closing the main window must take the widget with it, whatever the test did before.
  expect(windows).toEqual([])
  vi.useRealTimers()
})

test('it shows while the user is in a room, as high as its rows, and takes only well-formed people', async () => {
  await start()
  expect(shown().isShown).toBe(false)

  await tell([
    person(1, true),
    person(2),
    { ...person(3), name: '长'.repeat(99) },
    person(-1),
    { userId: 4 },
    null,
  ])
  // Three of the six entries are valid, so the height is 20 + 38 * 3 = 134. The default place is x
  // 1640 with a width of 260, and widening it to 300 pushes it back to 1920 - 300 = 1620.
  expect([shown().isShown, shown().bounds]).toEqual([true, { x: 1620, y: 24, width: 300, height: 134 }])
  expect(shown().state!.people.map(({ name, speaking }) => [name.length, speaking])).toEqual([
    [3, true],
    [3, false],
    [60, false],
  ])

  await tell([person(1, true)], { connected: false })
  expect(shown().state!.people).toEqual([person(1, false)])
  await tell([person(1)], { roomJoined: false })
  expect([shown().isShown, shown().bounds.height]).toEqual([false, 58])
})

test('hiding while silent waits out a pause between two sentences', async () => {
  await start({ hideWhenSilent: true })
  // Speaking again cancels the wait, so the second pause counts from 0. It ends at 1100 + 100 =
  // 1200 ms, the length of `SILENCE_MS`.
  for (const pause of [1100, 1100]) {
    await tell([person(1, true)])
    await tell([person(1)])
    await pass(pause)
    expect(shown().isShown).toBe(true)
  }
  await pass(100)
  expect(shown().isShown).toBe(false)
})

// The second place lies outside the display, but a window of 300 by 58 there would overlap it, so
// it is moved in: y becomes 1080 - 58 = 1022. The third overlaps nothing and gives the default
// corner.
test.each([
  ['on a display', { x: 400, y: 300 }, { x: 400, y: 300 }],
  ['half off it', { x: -100, y: 1070 }, { x: 0, y: 1022 }],
  ['on a display that is gone', { x: 2500, y: 300 }, { x: 1620, y: 24 }],
])('a saved place %s', async (_case, saved, found) => {
  place = saved
  await start()
  expect(shown().bounds).toMatchObject(found)
})

// The time runs from the first switch to the fourth, which makes three gaps: 2700 ms is within the
// 3000 ms, 3300 ms isn't.
test.each([
  ['four quick switches call it home', 900, { x: 1620, y: 24 }],
  ['slower ones leave it where it was', 1100, { x: 400, y: 300 }],
])('%s', async (_case, gap, found) => {
  await start()
  shown().setBounds({ x: 400, y: 300 })
  await choose({ transparent: true })
  for (const enabled of [false, true, false, true]) {
    await pass(gap)
    await choose({ enabled })
  }
  expect(windows).toHaveLength(2)
  expect(shown().bounds).toMatchObject(found)
})

test.each([
  ['by the user switches it off', false],
  ['by a quitting client leaves it on', true],
])('its window closed %s', async (_case, isQuit) => {
  await start()
  quitting = isQuit
  // Destroys the fake directly. The widget window's own `destroy` would first take off the
  // `closed` listener, and the owner would hear nothing.
  shown().destroy()
  expect(prefs.enabled).toBe(isQuit)
})

// The second case adds the `did-finish-load` of an error page, after which the next update must
// still not show the window.
test.each([
  ['crashed', 'render-process-gone', []],
  ['failed to load', 'did-fail-load', ['did-finish-load']],
])('a window whose page has %s stays off the screen', async (_case, event, following) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await start({ transparent: true })
  await tell([person(1)])
  for (const name of [event, ...following]) shown().webContents.emit(name)
  await tell([person(1, true)])
  expect([shown().isShown, vi.getTimerCount()]).toEqual([false, 0])
})

test('a quitting client shows it no more, whoever speaks', async () => {
  await start()
  quitting = true
  await tell([person(1, true)])
  expect(shown().isShown).toBe(false)
})

test('on macOS it follows the user to a full-screen game', async () => {
  await start({}, 'darwin')
  expect(shown()).toMatchObject({ type: 'panel', isOnEveryDesktop: true })
})

test('under the cursor one that clicks pass through fades, a transparent one gets a background', async () => {
  await start({ clickThrough: true, transparent: true })
  await tell([person(1)])
  const look = () => [shown().opacity, shown().state!.hoverBackground]
  record.cursor = { x: 1700, y: 40 }
  await pass(300)
  expect(look()).toEqual([0.45, false])
  await choose({ clickThrough: false })
  expect(look()).toEqual([1, true])

  record.cursor = { x: 0, y: 0 }
  shown().emit('will-move')
  await pass(290)
  expect(look()).toEqual([1, true])
  await pass(100)
  expect(look()).toEqual([1, false])

  await tell([], { roomJoined: false })
  expect(vi.getTimerCount()).toBe(0)
})

describe('text over a game', () => {
  // Takes one sample per grey and notes the tone of user 1 after it. `tell` has already caused a
  // first sample of black, so the series starts from light.
  async function tonesOver(greys: number[]) {
    const tones = []
    for (const grey of greys) {
      backdrop = grey
      await pass(2000)
      tones.push(shown().state!.textTones[1])
    }
    return tones
  }

  // The greys 126 and 115 have a luminance of about 0.21 and 0.17. Both lie between the limits
  // 0.16 and 0.23, so the tone seen before them stays. Without a previous tone, 0.21 would give
  // dark and 0.17 light.
  test.each([
    ['a flash changes nothing', [255, 0, 255, 0], ['light', 'light', 'light', 'light']],
    ['a bright scene does', [255, 255], ['light', 'dark']],
    [
      'a middle grey keeps either tone',
      [126, 126, 255, 255, 115, 115],
      ['light', 'light', 'light', 'dark', 'dark', 'dark'],
    ],
  ])('%s', async (_case, greys, tones) => {
    await start({ transparent: true })
    await tell([person(1)])
    expect(await tonesOver(greys)).toEqual(tones)
  })

  test('a capture is dropped when the window has moved meanwhile', async () => {
    await start({ transparent: true })
    await tell([person(1)])
    await pass()
    const capture = getSources.getMockImplementation()!
    getSources.mockImplementation(() => {
      // Moves the window during the capture, so its bounds no longer match the target. If the
      // pictures counted, the second white one would turn the tone dark.
      shown().setBounds({ y: shown().bounds.y + 10 })
      return capture()
    })
    expect(await tonesOver([255, 255])).toEqual(['light', 'light'])
  })

  test('a failed capture clears the tones and is not tried again at once', async () => {
    await start({ transparent: true })
    await tell([person(1)])
    await pass()
    getSources.mockRejectedValueOnce(new Error('locked screen'))
    // The failure blocks sampling for 6000 ms, so the next two ticks are skipped. The fourth
    // measures white and, with no earlier tone to outweigh, gives dark at once.
    expect(await tonesOver([0, 0, 0, 255])).toEqual([undefined, undefined, undefined, 'dark'])
  })

  test('without the permission macOS is asked once, and nothing is captured', async () => {
    await start({ transparent: true }, 'darwin')
    await choose({ enabled: false })
    await choose({ enabled: true })
    await tell([person(1)])
    expect(await tonesOver([255, 255, 255, 255])).toEqual([undefined, undefined, undefined, undefined])
    // The single call is the permission request of the first load. The window created by switching
    // off and on must not repeat it, and the sampler backs off before a capture.
    expect(getSources).toHaveBeenCalledOnce()
  })
})
