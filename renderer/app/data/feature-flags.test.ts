import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import { featureAllowsPath, featureFlags, installDataLayer, resetAccountData, startFeatureFlags } from '.'

let app: App
beforeEach(() => {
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
  const query = vi.fn().mockResolvedValue({ invoices: true, payments: 'true', sms: 1, unknown: true })
  startFeatureFlags(app, query)
  await vi.advanceTimersByTimeAsync(0)
  expect(featureFlags).toMatchObject({ invoices: true, payments: false, sms: false })

  query.mockReturnValue(new Promise(() => {}))
  resetAccountData()
  expect(featureFlags.invoices).toBe(false)
})

test('an answer asked for by the old account changes nothing', async () => {
  let answer!: (flags: object) => void
  const query = vi.fn(() => new Promise<object>((resolve) => (answer = resolve)))
  startFeatureFlags(app, query)
  const late = answer
  resetAccountData()
  await vi.advanceTimersByTimeAsync(0)
  late({ payments: true })
  await vi.advanceTimersByTimeAsync(0)
  expect(featureFlags.payments).toBe(false)
})

test.each<[string, () => Promise<unknown>, number, boolean]>([
  ['says so late', () => new Promise((resolve) => setTimeout(resolve, 2000, { invoices: true })), 2000, true],
  ['is out of reach', () => Promise.reject(new Error('offline')), 0, false],
  ['hangs', () => new Promise(() => {}), 5000, false],
])('a page behind a flag waits for its answer when the server %s', async (_case, query, after, allowed) => {
  startFeatureFlags(app, query)
  const answer = vi.fn()
  void featureAllowsPath('/profile/invoices').then(answer)
  await vi.advanceTimersByTimeAsync(after)
  expect(answer).toHaveBeenCalledExactlyOnceWith(allowed)
  expect(await featureAllowsPath('/events')).toBe(true)
})
