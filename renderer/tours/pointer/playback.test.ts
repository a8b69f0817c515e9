/*
 * Plays whole scripts against two real buttons under fake timers, and checks the pointer's state,
 * the clicks and the messages for the user. Each test starts with a new playback, while an
 * interval refreshes the pointer as a frame loop would. Time passes only when a test advances it,
 * so the waits inside the playback can be counted in milliseconds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bindWindowVisibility } from '../../ui'
import { isTourEvent } from '../events'
import { useTourPlayback, type TourPlayback, type TourScript } from './playback'

let playback: TourPlayback
let showWindow = (_shown: boolean) => {}

const byId = (id: string) => () => document.getElementById(id)

/** A button at this place of the window. */
function button(id: string, left = 400, top = 300) {
  const element = document.createElement('button')
  element.id = id
  // The box is set by hand, so the pointer's goal is known: the default place has its middle at
  // 450, 320.
  element.getBoundingClientRect = () => new DOMRect(left, top, 100, 40)
  return element
}

async function until(reached: () => boolean) {
  // Gives up after 5 s of fake time without failing; the expectations that follow have to notice.
  for (let frame = 0; frame < 500 && !reached(); frame += 1) await vi.advanceTimersByTimeAsync(10)
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('matchMedia', () => ({ matches: false }))
  // Captures the listener that gets registered, so that `showWindow` can hide and show the window.
  // The stub has to be in place before bindWindowVisibility runs.
  vi.stubGlobal('vostrala', {
    window: { onVisibilityChange: (listener: typeof showWindow) => (showWindow = listener) },
  })
  bindWindowVisibility()
  document.body.replaceChildren(button('mic'), button('team', 200, 100))
  playback = useTourPlayback()
  // Stands in for the coach, which calls this on every frame.
  setInterval(() => playback.refreshCursor(), 16)
})

afterEach(() => {
  // Shows the window again, in case a test stopped while it was hidden.
  showWindow(true)
  vi.useRealTimers()
})

test('the pointer travels to its target and presses it, also when the view draws that anew meanwhile', async () => {
  const pressed: unknown[] = []
  const listen = (name: string) => (event: MouseEvent) =>
    pressed.push(name, isTourEvent(event), event.clientX, event.clientY)
  byId('mic')()!.onclick = listen('old')
  void playback.play(({ tap }) => tap(byId('mic'), '打开麦克风'))

  // The script starts after 480 ms and the pointer rests 40 ms where it appears, so at 540 ms the
  // move has just begun.
  await vi.advanceTimersByTimeAsync(540)
  expect(playback.cursor).toMatchObject({ visible: true, moving: true, label: '打开麦克风' })
  expect(playback.cursor.x).toBeLessThan(400)
  await until(() => playback.cursor.pressed)
  // The press lasts 192 ms before the click, and the button is swapped within that time.
  const anew = button('mic')
  anew.onclick = listen('new')
  byId('mic')()!.replaceWith(anew)

  await vi.advanceTimersByTimeAsync(1000)
  expect(pressed).toEqual(['new', true, 450, 320])
  expect(playback.cursor).toMatchObject({ x: 450, y: 320, pressed: false, visible: true })
  anew.click()
  // The user's click appends after the first four entries, so index 5 holds its isTourEvent
  // result.
  expect(pressed[5]).toBe(false)
})

test.each<[string, (tour: TourScript) => Promise<unknown>, string]>([
  ['never appears', ({ tap }) => tap(byId('nothing'), ''), '暂时无法加载此步骤，可以继续下一步或返回重看'],
  [
    'is removed under the pointer',
    ({ tap }) => {
      // Once the button is gone no rest is counted, so a move still under way ends at the 6 s
      // limit, where stillShown throws this message.
      setTimeout(() => byId('mic')()!.remove(), 300)
      return tap(byId('mic'), '')
    },
    '页面内容已变化，可以返回上一步重看',
  ],
  [
    'never stands still',
    ({ tap }) => {
      const mic = byId('mic')()!
      // The box shifts with the clock, so the move is replanned again and again and the pointer
      // doesn't come to rest.
      mic.getBoundingClientRect = () => new DOMRect(performance.now() % 900, 300, 100, 40)
      return tap(byId('mic'), '')
    },
    '此步骤暂时无法继续，可以进入下一步或返回重看',
  ],
  [
    'fails without a word',
    async ({ cursor }) => {
      // Leaves the pointer pressed, to show that `play` releases it after a failure.
      cursor.pressed = true
      throw undefined
    },
    '此步骤暂时无法继续，可以进入下一步',
  ],
])('a target that %s ends the script with a line for the user', async (_case, script, message) => {
  const played = playback.play(script)
  // Long enough for the slowest case: 480 ms to start, 40 ms to appear and 6 s to arrive.
  await vi.advanceTimersByTimeAsync(10_000)
  await played
  expect(playback.error.value).toBe(message)
  expect(playback.cursor.pressed).toBe(false)
  void playback.play(async () => {})
  // The old message is cleared before the first await, so no time has to pass.
  expect(playback.error.value).toBe('')
})

test('a step that is left ends its script silently, and the next one starts from where the pointer is', async () => {
  const clicked = vi.fn()
  byId('mic')()!.onclick = clicked
  const left = playback.play(({ tap }) => tap(byId('mic'), '打开麦克风'))
  await until(() => playback.cursor.pressed)
  const { x, y } = playback.cursor

  // Leaves the first step during its press, before the click is sent.
  void playback.play(({ move }) => move(byId('team'), '选择队伍'))
  await left
  expect(playback.cursor).toMatchObject({ x, y, visible: true, pressed: false, label: '' })
  await vi.advanceTimersByTimeAsync(3000)
  expect(playback.cursor).toMatchObject({ x: 250, y: 120, label: '选择队伍' })
  expect([clicked.mock.calls.length, playback.error.value]).toEqual([0, ''])

  // An idle step hides the pointer and doesn't call the script it is given.
  await playback.play(clicked, true)
  expect([clicked.mock.calls.length, playback.cursor.visible]).toEqual([0, false])
})

test('while the window is hidden no wait counts', async () => {
  const done = vi.fn()
  void playback.play(async ({ wait }) => {
    await wait(1000)
    done()
  })
  // After the 480 ms start, 500 of the script's 1000 ms have passed. The next 490 shown ones make
  // 990, and the last 20 complete the wait.
  await vi.advanceTimersByTimeAsync(980)
  showWindow(false)
  await vi.advanceTimersByTimeAsync(60_000)
  showWindow(true)
  await vi.advanceTimersByTimeAsync(490)
  expect(done).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(20)
  expect(done).toHaveBeenCalled()
})

test('a pointer left outside a window that shrank comes back into it, its caption above it at the bottom', async () => {
  vi.stubGlobal('innerHeight', 768)
  byId('mic')()!.getBoundingClientRect = () => new DOMRect(900, 700, 100, 40)
  void playback.play(({ move }) => move(byId('mic'), '麦克风'))
  await vi.advanceTimersByTimeAsync(4000)
  // 720 lies below 768 - 72 = 696, so the caption moves above the pointer.
  expect(playback.cursor).toMatchObject({ x: 950, y: 720, labelAbove: true })

  await playback.play(async () => {}, true)
  vi.stubGlobal('innerWidth', 600)
  void playback.play(({ move }) => move(byId('team'), '选择队伍'))
  await until(() => playback.cursor.visible)
  // The pointer was left at x 950, so it reappears at 600 - 12 = 588; its y still fits and stays.
  expect(playback.cursor).toMatchObject({ x: 588, y: 720 })
  vi.unstubAllGlobals()
})
