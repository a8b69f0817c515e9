// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const emitted = vi.hoisted(() => ({ emit: (_event: object) => {}, custom: vi.fn(), stop: vi.fn() }))
vi.mock('rrweb', () => ({
  record: Object.assign(
    (options: { emit: (event: object) => void }) => {
      emitted.emit = options.emit
      return emitted.stop
    },
    { addCustomEvent: emitted.custom },
  ),
}))
vi.mock('web-vitals', () => {
  const silent = () => {}
  const onLCP = (report: (metric: object) => void) => report({ name: 'LCP', value: 812 })
  return { onCLS: silent, onFCP: silent, onINP: silent, onLCP, onTTFB: silent }
})

interface Sent {
  address: string
  headers: Record<string, string>
  body: { type: string; payload: Record<string, any> }
}

let sent: Sent[]
let recorderConfig: object
let reply: () => Response

beforeEach(() => {
  vi.resetModules()
  vi.useFakeTimers({ now: 1_700_000_000_000 })
  sent = []
  recorderConfig = { enabled: false }
  reply = () => Response.json({ cache: 'cache-1' })
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    if (address.endsWith('/recorder')) return Response.json(recorderConfig)
    sent.push({
      address,
      headers: init.headers as Record<string, string>,
      body: JSON.parse(String(init.body)),
    })
    return reply()
  })
  vi.spyOn(document, 'referrer', 'get').mockReturnValue('https://from.example/')
  vi.spyOn(document, 'readyState', 'get').mockReturnValue('complete')
})
afterEach(async () => {
  // Modules that are still loading would otherwise send requests during the next test.
  await settle()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

async function open() {
  const stats = await import('./index')
  stats.configureStats({ endpoint: 'https://api.example/stats/', websiteId: 'site', hostname: 'windows' })
  return stats
}

const settle = async () => {
  for (let round = 0; round < 20; round++) await vi.advanceTimersByTimeAsync(1)
  await vi.dynamicImportSettled()
  for (let round = 0; round < 20; round++) await vi.advanceTimersByTimeAsync(1)
}
const bodies = (type: string) => sent.filter(({ body }) => body.type === type).map(({ body }) => body.payload)

test('page views carry no query, and only the first one a referrer', async () => {
  const { trackPageView } = await open()
  trackPageView('/room/:id?pwd=x#top', '房间')
  trackPageView('?x', '大厅')
  const common = { website: 'site', hostname: 'windows', language: navigator.language }
  expect(bodies('event')).toMatchObject([
    { ...common, referrer: 'https://from.example/', url: '/room/:id', title: '房间' },
    { ...common, url: '/', title: '大厅' },
  ])
  expect(bodies('event')[1]).not.toHaveProperty('referrer')
  expect(sent[0]!.address).toBe('https://api.example/stats/api/send')
})

test('measurements start with the first cache token and name the first page', async () => {
  const { trackPageView } = await open()
  reply = () => Response.json({})
  trackPageView('/lobby', '大厅')
  await settle()
  expect(sent).toHaveLength(1)
  reply = () => Response.json({ cache: 'cache-2' })
  trackPageView('/clubs', '俱乐部')
  await settle()
  expect(bodies('performance')).toMatchObject([{ url: '/lobby', title: '大厅', lcp: 812 }])
  expect(sent.map(({ headers }) => headers['x-umami-cache'])).toEqual([undefined, undefined, 'cache-2'])
})

test('a collector that is down stays unnoticed', async () => {
  const { trackPageView } = await open()
  reply = () => {
    throw new TypeError('offline')
  }
  trackPageView('/lobby')
  await settle()
  expect(sent).toHaveLength(1)
})

test('a replay is scrubbed, sent every two seconds and ends in time', async () => {
  recorderConfig = { enabled: true, replayEnabled: true, sampleRate: 1, maxDuration: 10_000 }
  const { trackPageView } = await open()
  trackPageView('/room/:id')
  await settle()
  emitted.emit({ type: 3, data: { href: 'file:///me' } })
  expect(bodies('record')).toEqual([])
  await vi.advanceTimersByTimeAsync(2_000)
  expect(bodies('record')).toMatchObject([
    { events: [{ type: 3, data: { href: 'https://windows/room/:id' } }], timestamp: 1_700_000_002 },
  ])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(emitted.stop).toHaveBeenCalledOnce()
  emitted.emit({ type: 3 })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(bodies('record')).toHaveLength(1)
})

test('clicks go out together, and each page reports only new depths', async () => {
  recorderConfig = { enabled: true, heatmapEnabled: true, heatmapSampleRate: 1 }
  vi.spyOn(document.documentElement, 'scrollHeight', 'get').mockReturnValue(10 * window.innerHeight)
  const scrollTo = async (windows: number) => {
    document.documentElement.scrollTop = windows * window.innerHeight
    window.dispatchEvent(new Event('scroll'))
    await vi.advanceTimersByTimeAsync(400)
  }
  const click = (isTrusted = true) => {
    const event = new MouseEvent('click', { clientX: 5.4, clientY: 6, bubbles: true })
    document.body.dispatchEvent(Object.defineProperty(event, 'isTrusted', { value: isTrusted }))
  }
  const { trackPageView } = await open()
  trackPageView('/clubs')
  await settle()
  await scrollTo(5)
  await scrollTo(2)
  await scrollTo(5)
  trackPageView('/lobby')
  click(false)
  click()
  await vi.advanceTimersByTimeAsync(4_999)
  expect(bodies('heatmap')).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  window.dispatchEvent(new Event('pagehide'))
  expect(bodies('heatmap')).toMatchObject([
    {
      events: [
        { type: 'scroll', url: 'https://windows/clubs', scrollPct: 10 },
        { type: 'scroll', url: 'https://windows/clubs', scrollPct: 60 },
        { type: 'click', url: 'https://windows/lobby', x: 5, y: 6 },
      ],
    },
  ])
  for (let index = 0; index < 20; index++) click()
  expect(bodies('heatmap')[1]!.events).toHaveLength(20)
})

test.each([
  ['off', { enabled: false, replayEnabled: true, sampleRate: 1 }],
  ['not for this run', { enabled: true, replayEnabled: true, sampleRate: 0 }],
])('nothing is recorded when the recorder is %s', async (_case, config) => {
  recorderConfig = config
  emitted.emit = vi.fn()
  const untouched = emitted.emit
  const { trackPageView } = await open()
  trackPageView('/lobby')
  await settle()
  expect(emitted.emit).toBe(untouched)
})
