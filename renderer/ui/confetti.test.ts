import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { h } from 'vue'
import AppConfetti from './AppConfetti.vue'
import AppDialog from './AppDialog.vue'
import { burstConfetti } from './confetti'

const launch = vi.hoisted(() => Object.assign(vi.fn(), { reset: vi.fn() }))
vi.mock('canvas-confetti', () => ({ default: { create: () => launch } }))

enableAutoUnmount(afterEach)
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  launch.mockClear()
})

test.each([
  ['left alone', false, 'never', [70, 70, 30, 30]],
  ['stopped between the waves', false, 'between', [70, 70]],
  ['stopped while its code is loading', false, 'at once', []],
  ['with reduced motion', true, 'never', []],
])('confetti %s', async (_case, matches, stopped, particles) => {
  vi.stubGlobal('matchMedia', () => ({ matches }))
  vi.useFakeTimers()
  const stop = burstConfetti(document.createElement('canvas'))
  if (stopped === 'at once') stop()
  await vi.dynamicImportSettled()
  if (stopped === 'between') stop()
  vi.advanceTimersByTime(130)
  expect(launch.mock.calls.map(([{ particleCount }]) => particleCount)).toEqual(particles)
})

test('confetti lies over the dialog that it stands in', async () => {
  const topLayer: string[] = []
  vi.spyOn(HTMLDialogElement.prototype, 'showModal').mockImplementation(() => void topLayer.push('dialog'))
  HTMLElement.prototype.showPopover = () => void topLayer.push('confetti')
  mount(AppDialog, { slots: { default: () => h(AppConfetti) }, global: { stubs: { teleport: true } } })
  await flushPromises()
  expect(topLayer).toEqual(['dialog', 'confetti'])
})
