import { mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { appTooltipState as state, hideTooltipNow, tooltip } from './tooltip'

const Buttons = {
  props: ['text', 'gone'],
  template: `<div>
    <button id="a" v-if="!gone" v-tooltip="text ?? '甲'" aria-describedby="note">甲</button>
    <button id="b" v-tooltip="'乙'">乙</button>
    <button id="c" v-tooltip="''">丙</button>
  </div>`,
}

function page() {
  const wrapper = mount(Buttons, { attachTo: document.body, global: { directives: { tooltip } } })
  const send = (id: string, type: string, pointerType = 'mouse') =>
    wrapper.get(id).element.dispatchEvent(Object.assign(new Event(type), { pointerType }))
  return {
    wrapper,
    enter: (id: string, by?: string) => send(id, 'pointerenter', by),
    leave: (id: string) => send(id, 'pointerleave'),
  }
}
const shown = () => (state.open ? state.text : null)

beforeEach(() => {
  vi.useFakeTimers()
  hideTooltipNow()
  vi.advanceTimersByTime(10_000)
  document.body.replaceChildren()
})

test('opens after a moment of hovering, not on touch, not without a text', () => {
  const { enter } = page()
  enter('#a', 'touch')
  enter('#c')
  vi.advanceTimersByTime(1000)
  expect(shown()).toBeNull()
  enter('#a')
  vi.advanceTimersByTime(399)
  expect(shown()).toBeNull()
  vi.advanceTimersByTime(1)
  expect(shown()).toBe('甲')
})

test('leaving an element before its tooltip opened cancels it, and lets an older one go', () => {
  const { enter, leave } = page()
  enter('#a')
  vi.advanceTimersByTime(400)
  leave('#a')
  enter('#b')
  vi.advanceTimersByTime(200)
  expect(shown()).toBe('甲')
  leave('#b')
  vi.advanceTimersByTime(160)
  expect(shown()).toBeNull()
  vi.advanceTimersByTime(1000)
  expect(shown()).toBeNull()
})

test('leaving another element leaves an open tooltip alone', () => {
  const { enter, leave } = page()
  enter('#a')
  vi.advanceTimersByTime(400)
  leave('#b')
  vi.advanceTimersByTime(1000)
  expect(shown()).toBe('甲')
})

test('the next tooltip opens at once while the last one is fresh', () => {
  const { enter, leave } = page()
  enter('#a')
  vi.advanceTimersByTime(400)
  leave('#a')
  vi.advanceTimersByTime(300)
  enter('#b')
  expect(shown()).toBe('乙')
})

test('follows its element: a new text shows at once, a removed element takes it along', async () => {
  const { wrapper, enter } = page()
  enter('#a')
  vi.advanceTimersByTime(400)
  expect(wrapper.get('#a').attributes('aria-describedby')).toBe('app-tooltip')
  await wrapper.setProps({ text: '新的' })
  expect(shown()).toBe('新的')
  await wrapper.setProps({ gone: true })
  expect(shown()).toBeNull()
})

test('a click closes it and gives the element its own description back', async () => {
  const { wrapper, enter } = page()
  enter('#a')
  vi.advanceTimersByTime(400)
  await wrapper.get('#a').trigger('click')
  expect(shown()).toBeNull()
  expect(wrapper.get('#a').attributes('aria-describedby')).toBe('note')
})
