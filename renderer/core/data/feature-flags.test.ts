import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, ref, type App } from 'vue'
import {
  featureAllowsPath,
  featureFlags,
  installDataLayer,
  refreshResources,
  resetAccountData,
  startFeatureFlags,
} from '.'

const query = vi.hoisted(() => vi.fn())
vi.mock('../request', async (original) => ({ ...(await original<object>()), apiRequest: query }))

let app: App
const visible = ref(true)
beforeEach(() => {
  visible.value = true
  vi.useFakeTimers()
  app = createApp({ render: () => null })
  installDataLayer(app)
  app.mount(document.createElement('div'))
})
afterEach(() => {
  resetAccountData()
  app.unmount()
  vi.useRealTimers()
})

test('only a plain true switches a feature on, and an account switch switches all off at once', async () => {
  query.mockReset().mockResolvedValue({ invoices: true, payments: 'true', sms: 1, unknown: true })
  await startFeatureFlags(app, visible).ready
  expect(featureFlags).toMatchObject({ invoices: true, payments: false, sms: false })
  expect(featureAllowsPath('/profile/invoices')).toBe(true)

  query.mockReturnValue(new Promise(() => {}))
  resetAccountData()
  expect(featureFlags.invoices).toBe(false)
  expect(featureAllowsPath('/profile/invoices')).toBe(false)
  expect(featureAllowsPath('/events')).toBe(true)
})

test('the flags are asked for again when they or everything changed, not for other changes', async () => {
  query.mockReset().mockResolvedValue({})
  await startFeatureFlags(app, visible).ready
  for (const names of [['clubs'], ['features'], null]) await refreshResources(names)
  expect(query).toHaveBeenCalledTimes(3)
})

test.each([
  ['a moment', 1000],
  ['an hour', 3_600_000],
])('a window that lies in the tray for %s asks nothing until it is shown', async (_case, ms) => {
  query.mockReset().mockResolvedValue({})
  await startFeatureFlags(app, visible).ready
  visible.value = false
  await vi.advanceTimersByTimeAsync(ms)
  expect(query).toHaveBeenCalledTimes(1)
  visible.value = true
  await vi.advanceTimersByTimeAsync(0)
  expect(query).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(61_000)
  expect(query).toHaveBeenCalledTimes(3)
})

test('an answer asked for by the old account changes nothing', async () => {
  let answer!: (flags: object) => void
  query.mockReset().mockImplementation(() => new Promise((resolve) => (answer = resolve)))
  startFeatureFlags(app, visible)
  const late = answer
  resetAccountData()
  await vi.advanceTimersByTimeAsync(0)
  late({ payments: true })
  await vi.advanceTimersByTimeAsync(0)
  expect(featureFlags.payments).toBe(false)
})

test.each([
  ['fails', () => Promise.reject(new Error('offline')), 0],
  ['hangs', () => new Promise(() => {}), 5000],
])('the page starts when the first answer %s', async (_case, ask, after) => {
  query.mockReset().mockImplementation(ask)
  const started = vi.fn()
  void startFeatureFlags(app, visible).ready.then(started)
  await vi.advanceTimersByTimeAsync(after)
  expect(started).toHaveBeenCalled()
})
