// oxfmt-ignore
import { hold, settle, world } from '../session/voice.fixture'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { findTeachingElements, teachingScopeKey } from '../../teaching'
import { inputVolume, outputVolume } from '../preferences/settings'
import { outside } from '../session/media-client.fixture'
import { useVoice } from '../session/store'
import { describeSpeakers } from './labels'
import { placePopover } from './popover-place'
import VoiceBar from './VoiceBar.vue'

enableAutoUnmount(afterEach)
afterEach(() => void vi.useRealTimers())
// Replaces the check by layout. Here an element counts as visible as soon as it is in the
// document.
Element.prototype.checkVisibility = function () {
  return this.isConnected
}

/**
 * The bar is attached to the document, because `popover` searches there and `checkVisibility` is
 * false for a detached element.
 */
const show = (compact = false, provide = {}) =>
  mount(VoiceBar, {
    props: { compact },
    attachTo: document.body,
    global: { directives: { tooltip: {} }, provide },
  })
type Bar = ReturnType<typeof show>
/**
 * Lists the labels in the order of the document, with a minus before a button marked
 * `aria-disabled`. One array then checks which buttons exist and which can be used.
 */
const buttons = (bar: Bar) =>
  bar
    .findAll('button[aria-label]')
    .map((one) => (one.attributes('aria-disabled') === 'true' ? '-' : '') + one.attributes('aria-label'))
const popover = () => document.querySelector('[role=dialog]')

// The name `local` stands for the user, and an empty name becomes `有人`. In the third row two local
// entries merge into one. In the last row `赵` is counted but not shown.
test.each([
  [[], ''],
  [['赵', ''], '有人、赵 正在说话'],
  [['赵', 'local', 'local'], '我、赵 正在说话'],
  [['赵', '阿', 'local'], '我、阿 等 3 人正在说话'],
])('speakers %j', (names, label) => {
  expect(
    describeSpeakers(names.map((name) => ({ identity: '', userId: null, name, local: name === 'local' }))),
  ).toBe(label)
})

test('from a failed join, by the retry, to an open microphone and deafened headphones', async () => {
  const bar = show()
  expect(bar.find('section').exists()).toBe(false)
  // Holding the connection keeps the bar in its connecting state until the test lets it fail.
  const connection = hold(outside.connect)
  await world.enter()
  const waiting = ['-语音连接恢复后可开关麦克风', '-语音连接恢复后可调整耳机静音']
  expect([bar.text(), buttons(bar)]).toEqual(['公共语音 · 正在连接', waiting])
  await connection.reject(new Error('坏了'))
  expect(buttons(bar)).toEqual(['重试连接语音', ...waiting, '关闭提示'])
  await bar.get('[role=alert]').trigger('click')
  expect(bar.text()).toBe('公共语音 · 语音连接失败')

  await bar.get('[aria-label=重试连接语音]').trigger('click')
  await settle()
  const capture = hold(outside.capture)
  await bar.get('[aria-label=打开麦克风]').trigger('click')
  expect(buttons(bar)).toEqual(['-正在开启麦克风…', '-耳机静音 · 正在开启麦克风…'])
  // This click lands on the busy button. It must not start a second capture, which the call count
  // below confirms.
  await bar.get('[aria-busy=true]').trigger('click')
  await capture.resolve()
  expect(outside.capture).toHaveBeenCalledOnce()
  expect(buttons(bar)[0]).toBe('关闭麦克风')

  await bar.get('[aria-label^=耳机静音]').trigger('click')
  await settle()
  expect([bar.text(), buttons(bar)]).toEqual([
    '公共语音 · 耳机已静音',
    ['打开麦克风（同时取消耳机静音）', '取消耳机静音'],
  ])
})

test('a compact notice asks to be opened, and is not left paused when its bar goes', async () => {
  await world.enter()
  vi.useFakeTimers()
  const bar = show(true)
  // The mute comes first, so that the second push has something to lift.
  for (const can_publish of [false, true]) useVoice().applyPermission({ room_id: 7, can_publish })
  await nextTick()
  await bar.get('[role=status]').trigger('pointerenter')
  await bar.get('[role=status]').trigger('click')
  // The pointer is still on the notice, so even ten seconds must not remove it. After the unmount
  // no `pointerleave` can come, yet the notice has to run out.
  vi.advanceTimersByTime(10_000)
  expect([bar.emitted('open')?.length, useVoice().notice?.text]).toEqual([1, '房主已允许你发言'])
  bar.unmount()
  vi.advanceTimersByTime(4000)
  expect(useVoice().notice).toBe(null)
})

test('the popover waits for the pointer and for the end of a drag', async () => {
  await world.enter()
  vi.useFakeTimers()
  const [mic, headphones] = show().findAll('.slot')
  const fire = (target: Element, type: string, init = {}) =>
    target.dispatchEvent(new PointerEvent(type, init))
  await mic!.trigger('pointerenter')
  await mic!.trigger('pointerleave')
  // 150 ms is just short of the 160 ms delay. Entering the popover now has to cancel the close, so
  // it is still there 500 ms later.
  await vi.advanceTimersByTimeAsync(150)
  fire(popover()!, 'pointerenter')
  await vi.advanceTimersByTimeAsync(500)

  const slider = popover()!.querySelector('input')!
  fire(slider, 'pointerdown')
  // During the drag, leaving must not start the close, and the other button must not take over the
  // slider. The 35 therefore goes to the input volume, and the output stays at 100.
  fire(popover()!, 'pointerleave')
  await headphones!.trigger('pointerenter')
  await vi.advanceTimersByTimeAsync(500)
  slider.value = '35'
  slider.dispatchEvent(new Event('input'))
  expect([inputVolume.value, outputVolume.value]).toEqual([35, 100])
  // The pointer is released away from the popover, so the delay starts only now.
  fire(document.body, 'pointerup', { clientX: 500, clientY: 500 })
  await vi.advanceTimersByTimeAsync(160)
  expect(popover()).toBe(null)
})

test("in a tour it runs on the tour's model, without a store, and marks its targets", async () => {
  const anchor = document.body.appendChild(document.createElement('i'))
  // With `voice` null and no room entered, the bar has to take its state from the provided model.
  const model = {
    activeRoom: { id: 1 },
    voice: null,
    inputControl: true,
    controlVolume: 80,
    audioPopoverId: 'demo',
  }
  const demo = { ...model, audioControl: { kind: 'input', anchor }, micDisabled: false }
  show(true, { [teachingScopeKey as symbol]: { id: 'tour', model: () => demo } })
  await nextTick()
  const found = findTeachingElements(['voice-bar', 'mic-button', 'microphone-controls'], 'tour')
  expect(found.map(({ localName }) => localName)).toEqual(['section', 'button', 'div'])
  expect(found[0]!.matches('.voice.compact')).toBe(true)
})

// The anchor measures 30 by 30. In the first row the top is 500 - 6 - 150 = 344 and the left is
// (100 + 130 - 48) / 2 = 91. In the third row the left would be 761 and is pushed back to 800 - 48
// - 8 = 744. In the last row the top would be 520 and becomes 600 - 150 - 8 = 442.
test.each([
  ['above', false, 100, 500, { left: 91, top: 344, width: 48 }],
  ['below, for want of room', false, 100, 20, { left: 91, top: 56 }],
  ['inside the window', false, 770, 500, { left: 744 }],
  ['to the left', true, 700, 500, { left: 498, top: 440, width: 196 }],
  ['to the right, for want of room', true, 100, 580, { left: 136, top: 442 }],
])('the popover stands %s', (_case, horizontal, left, top, place) => {
  const anchor = { left, top, right: left + 30, bottom: top + 30 }
  expect(
    placePopover({ anchor, viewport: { width: 800, height: 600 }, contentHeight: 150, horizontal }),
  ).toMatchObject(place)
})
