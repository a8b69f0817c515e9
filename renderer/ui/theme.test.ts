import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { useThemePreference } from './theme'

type Preference = ReturnType<typeof useThemePreference>

function open(stored: string) {
  const prefs = { get: vi.fn(async () => ({ theme: stored })), set: vi.fn(async () => {}) }
  vi.stubGlobal('vostrala', { prefs })
  let preference!: Preference
  const View = { setup: () => void (preference = useThemePreference()), render: () => null }
  const global = { plugins: [createPinia()] }
  mount(View, { global })
  return { preference, prefs, openAnother: () => mount(View, { global }) }
}
const shown = () => document.documentElement.dataset.theme ?? 'system'

test('dark until the stored theme is known, which is read once', async () => {
  const { prefs, openAnother } = open('light')
  expect(shown()).toBe('dark')
  await flushPromises()
  expect(shown()).toBe('light')
  openAnother()
  expect(prefs.get).toHaveBeenCalledOnce()
})

test('cycles, switches before it saves, and leaves the choice to the system', async () => {
  const { preference, prefs } = open('dark')
  await flushPromises()
  const seen = []
  for (let step = 0; step < 3; step++) {
    void preference.cycle()
    seen.push(shown())
  }
  expect(seen).toEqual(['system', 'light', 'dark'])
  expect(prefs.set.mock.calls.flat()).toEqual([{ theme: 'auto' }, { theme: 'light' }, { theme: 'dark' }])
})

test('a choice made while the stored theme is read stays', async () => {
  const { preference } = open('light')
  await preference.set('auto')
  await flushPromises()
  expect(shown()).toBe('system')
})
