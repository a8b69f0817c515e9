import type { CurrentUser } from '@vostrala/api/records/session'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, beforeEach, vi } from 'vitest'
import { createApp, h, reactive, type Component, type Directive } from 'vue'
import { installDataLayer, resetAccountData, useAccount } from '../../core/data'

// For tests: a signed-in page that can show a single widget or dialog of a room.

export const SELF = 1

const tooltip: Directive<HTMLElement, string> = (element, { value }) => (element.dataset.tip = value)

export function useSignedInPage() {
  installDataLayer(createApp({ render: () => null }))
  enableAutoUnmount(afterEach)
  beforeEach(() => {
    // The page requests data about people whose names it shows. These requests stay without an answer.
    vi.stubGlobal('fetch', () => new Promise(() => {}))
    resetAccountData()
    useAccount().currentUser = { id: SELF } as CurrentUser
  })
  afterEach(() => {
    vi.useRealTimers()
    vi.restoreAllMocks()
    vi.unstubAllGlobals()
  })
}

/** Mounts a component and returns its props, which the test may change. `modelValue` is updated as with `v-model`. */
export function show<Props extends object>(component: Component, initial: Props) {
  const props = reactive(initial)
  const twoWay = 'modelValue' in props && {
    'onUpdate:modelValue': (modelValue: unknown) => Object.assign(props, { modelValue }),
  }
  mount(() => h('div', h(component, { ...props, ...twoWay })), {
    attachTo: document.body,
    global: { plugins: [installDataLayer], directives: { tooltip, overflowTitle: {} } },
  })
  return props
}

export const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
export const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((element) => element.textContent?.trim())

/** Returns a promise, and the functions with which the test settles it. */
export function pending<T>() {
  let resolve!: (value: T) => void
  let reject!: (failure: unknown) => void
  const promise = new Promise<T>((yes, no) => ([resolve, reject] = [yes, no]))
  return { promise, resolve, reject }
}
