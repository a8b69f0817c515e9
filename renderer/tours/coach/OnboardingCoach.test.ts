import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { dispatchTourEvent } from '../events'
import { useTourPlayback } from '../pointer/playback'
import OnboardingCoach from './OnboardingCoach.vue'

const page = document.createElement('main')
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
const card = () => find('.room-onboarding-coach')
const buttons = () => [...card().querySelectorAll<HTMLButtonElement>('footer button')]

function open(props: object = {}) {
  return mount(OnboardingCoach, {
    props: {
      scope: 'tour',
      step: 'teams',
      title: '选择队伍',
      description: '同队成员可以互相听见。',
      number: 6,
      total: 8,
      playback: useTourPlayback(),
      highlights: () => [find('#target')],
      interactive: () => [find('#list')],
      ...props,
    },
    attachTo: page,
  })
}

let coach: ReturnType<typeof open>

beforeEach(() => {
  page.innerHTML =
    '<button id="target">队伍</button><ul id="list" role="listbox"><li tabindex="-1">A队</li></ul>'
  document.body.append(page)
})

afterEach(() => {
  coach.unmount()
  vi.restoreAllMocks()
})

test('the user cannot press what is lit; the tour can', () => {
  coach = open()
  const heard: string[] = []
  for (const type of ['pointerdown', 'pointerup', 'click', 'keydown']) {
    find('#target').addEventListener(type, () => heard.push(type))
    const own = new Event(type, { bubbles: true, cancelable: true })
    find('#target').dispatchEvent(own)
    expect(own.defaultPrevented).toBe(true)
  }
  expect(heard).toEqual([])
  dispatchTourEvent(find('#target'), new MouseEvent('click', { bubbles: true }))
  expect(heard).toEqual(['click'])
})

test('a press on the card reaches its buttons, but no menu that closes by presses elsewhere', () => {
  coach = open()
  const closeMenu = vi.fn()
  document.addEventListener('pointerdown', closeMenu, true)
  buttons()[1]!.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  document.removeEventListener('pointerdown', closeMenu, true)
  buttons()[1]!.click()
  expect(closeMenu).not.toHaveBeenCalled()
  expect(coach.emitted('next')).toHaveLength(1)
})

test('a double click goes one step on, further quick clicks one each, and none of them ends the tour', async () => {
  coach = open()
  const click = (detail: number) => buttons()[1]!.dispatchEvent(new MouseEvent('click', { detail }))
  for (const detail of [1, 2, 3, 4]) click(detail)
  expect(coach.emitted('next')).toHaveLength(3)
  await coach.setProps({ step: 'done' })
  click(5)
  expect(coach.emitted('complete')).toBeUndefined()
  click(1)
  expect(coach.emitted('complete')).toHaveLength(1)
})

test('the focus stays in the card and in the lists that the tour opens', () => {
  coach = open()
  expect(document.activeElement).toBe(card())
  const tab = (shiftKey = false) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Tab', shiftKey, bubbles: true }),
    )
  const controls = [...card().querySelectorAll('button')]
  tab(true)
  expect(document.activeElement).toBe(controls.at(-1))
  find('#target').focus()
  expect(document.activeElement).toBe(controls.at(-1))
  tab()
  expect(document.activeElement).toBe(controls[0])

  find('#list li').focus()
  expect(document.activeElement).toBe(find('#list li'))
  find('#target').focus()
  expect(document.activeElement).toBe(controls[0])
})

test('a modal dialog above the tour is used as ever', () => {
  coach = open()
  page.insertAdjacentHTML('beforeend', '<dialog><input></dialog>')
  const input = find('dialog input')
  // The simulated page doesn't know `:modal`, so every dialog counts as modal here.
  const query = document.querySelector.bind(document)
  vi.spyOn(document, 'querySelector').mockImplementation((selector: string) =>
    query(selector === 'dialog:modal' ? 'dialog' : selector),
  )
  const heard: string[] = []
  for (const type of ['click', 'keydown']) input.addEventListener(type, () => heard.push(type))
  input.focus()
  input.click()
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  expect(document.activeElement).toBe(input)
  expect(heard).toEqual(['click', 'keydown'])
  expect(coach.emitted('close')).toBeUndefined()
})

test('Escape anywhere ends the tour, once', () => {
  coach = open()
  for (const _press of [1, 2]) {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  }
  card().querySelector<HTMLElement>('[aria-label="结束新手引导"]')!.click()
  expect(coach.emitted('close')).toHaveLength(1)
})

test.each([
  ['welcome', {}, ['上一步', '下一步'], [undefined, 'next']],
  ['welcome', { skippable: true }, ['暂时跳过', '开始了解'], ['close', 'next']],
  ['teams', { skippable: true, explore: true }, ['上一步', '下一步'], ['back', 'next']],
  ['done', { explore: true }, ['去野球场', '上一步', '完成'], ['explore', 'back', 'complete']],
])('the buttons of %s with %o', (step, props, texts, events) => {
  for (const [at, event] of events.entries()) {
    coach?.unmount()
    coach = open({ step, ...props })
    expect(buttons().map(({ textContent }) => textContent.trim())).toEqual(texts)
    buttons()[at]!.click()
    const told = Object.keys(coach.emitted()).filter((name) => name !== 'click')
    expect(told).toEqual(event ? [event] : [])
  }
})

test('only the step that is still shown when the views are drawn starts its demonstration', async () => {
  const playback = useTourPlayback()
  const cancel = vi.spyOn(playback, 'cancel')
  coach = open({ playback })
  await flushPromises()
  expect(coach.emitted('ready')).toHaveLength(1)

  cancel.mockImplementationOnce(() => void coach.setProps({ step: 'key' }))
  await coach.setProps({ step: 'activation' })
  await flushPromises()
  expect(coach.emitted('ready')).toHaveLength(2)
})

test('the card stays where it was put until the window or its own size changes', async () => {
  let target = new DOMRect(100, 100, 50, 30)
  find('#target').getBoundingClientRect = () => target
  coach = open()
  vi.spyOn(card(), 'offsetWidth', 'get').mockReturnValue(330)
  const height = vi.spyOn(card(), 'offsetHeight', 'get').mockReturnValue(200)
  const place = () => card().style.translate
  await expect.poll(place).toBe('95px 151px')
  target = new DOMRect(300, 200, 50, 30)
  await expect.poll(() => find('.ring').style.left).toBe('295px')
  expect(place()).toBe('95px 151px')
  // An error message makes the card higher.
  height.mockReturnValue(260)
  await expect.poll(place).toBe('295px 251px')
})
