/*
 * Runs the reporter against a fake transport and reads back the envelopes it was given. `setUp`
 * builds a fresh reporter for each case, so tags, breadcrumbs and the rate limit don't carry over
 * between tests. The clock is faked, which makes timestamps exact. The last test drives the rate
 * limiter alone, with a clock of its own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRateLimiter } from './rate-limit'
import { ErrorReporter, type ReporterConfig } from './reporter'

/**
 * In the client key URL the user name is the key and the path is the project, here `team/7`. Both
 * reappear in the address that the envelope goes to.
 */
const config: ReporterConfig = {
  dsn: 'https://key@errors.example:8443/team/7',
  environment: 'test',
  release: 'vostrala@1',
  app: 'client',
}

beforeEach(() => void vi.useFakeTimers({ now: 1_700_000_000_500 }))
afterEach(() => void vi.useRealTimers())

function setUp(part: Partial<ReporterConfig> = {}) {
  const transport = vi.fn(async (_url: string, _envelope: string): Promise<unknown> => undefined)
  const reporter = new ErrorReporter({ ...config, ...part }, transport)
  // The event is the third line of the envelope, after the two headers.
  const events = () =>
    transport.mock.calls.map(([, envelope]) => JSON.parse(envelope.split('\n')[2]!) as Record<string, any>)
  return { reporter, transport, events }
}

test('an event goes out as an envelope of three lines, without secrets', () => {
  const { reporter, transport, events } = setUp({ secrets: () => ['tok-1'] })
  reporter.setUser(42)
  reporter.setTag('device_id', 'd')
  reporter.addBreadcrumb('http', 'GET /room/7?pwd=abc → 200')
  const id = reporter.capture(new Error('no entry for tok-1'), {
    tags: { where: 'main' },
    url: 'https://app.example/room/7?pwd=abc',
    extra: { headers: { Authorization: 'Bearer abc', Cookie: 'a=b' } },
  })

  const [url, envelope] = transport.mock.calls[0]!
  expect(url).toBe('https://errors.example:8443/api/team/7/envelope/?sentry_key=key&sentry_version=7')
  // The envelope ends with a line break, so the split gives a fourth, empty part.
  const [header, item, , end] = envelope.split('\n')
  expect(JSON.parse(header!)).toEqual({ event_id: id, sent_at: '2023-11-14T22:13:20.500Z' })
  expect([item, end]).toEqual(['{"type":"event"}', ''])
  expect(id).toMatch(/^[\da-f]{32}$/)
  expect(envelope).not.toMatch(/tok-1|abc|a=b/)
  expect(events()[0]).toMatchObject({
    event_id: id,
    timestamp: 1_700_000_000.5,
    level: 'error',
    logger: 'client',
    tags: { app: 'client', device_id: 'd', where: 'main' },
    user: { id: '42' },
    request: { url: 'https://app.example/room/7?pwd=[REDACTED]' },
    exception: { values: [{ type: 'Error', value: 'no entry for [REDACTED]' }] },
    breadcrumbs: { values: [{ message: 'GET /room/7?pwd=[REDACTED] → 200' }] },
  })
})

// The first two aren't addresses, the third lacks the key and the fourth lacks the project.
test.each(['', 'no address', 'https://errors.example/7', 'https://key@errors.example/'])(
  'with the client key "%s" it is off',
  (dsn) => {
    const { reporter, transport } = setUp({ dsn })
    expect(reporter.capture(new Error('x'))).toBe('')
    expect(transport).not.toHaveBeenCalled()
  },
)

test('a value too deep to copy does not take its report with it', () => {
  let deep: object = {}
  // The loop builds the nesting without recursion. Copying it recursively overflows the stack, and
  // `capture` then writes the envelope again with a marker as `extra`.
  for (let level = 0; level < 50_000; level++) deep = { deep }
  const { reporter, events } = setUp()
  expect(reporter.capture(Object.assign(new Error('x'), { deep }))).not.toBe('')
  expect(events()[0]).toMatchObject({
    exception: { values: [{ value: 'x' }] },
    extra: { $unavailable: expect.any(String) },
  })
})

test('a transport that fails at once is nobody’s problem', async () => {
  const { reporter, transport } = setUp()
  // This throws before there is a promise. `capture` calls the transport inside an async function,
  // which turns the throw into a rejection that it can swallow.
  transport.mockImplementation(() => {
    throw new Error('offline')
  })
  expect(reporter.capture(new Error('x'))).not.toBe('')
  await vi.runAllTimersAsync()
})

test('files of the build are named with their debug ids', () => {
  // `a.js` occurs in two frames but must give only one image.
  const exceptions = [
    {
      type: 'Error',
      value: 'x',
      stacktrace: {
        frames: ['a.js', 'b.js', 'a.js'].map((filename) => ({ filename, function: '?', in_app: true })),
      },
    },
  ]
  vi.stubGlobal('vostralaDebugIds', {
    'Error\n    at https://x/b.js:1:2': 'old',
    'Error\n    at b.js:1:2': 'own',
  })
  const { reporter, events } = setUp()
  reporter.capture(null, { exceptions, debugIds: { 'a.js': 'given' } })
  vi.unstubAllGlobals()
  expect(events()[0]!.debug_meta.images).toEqual([
    { type: 'sourcemap', code_file: 'a.js', debug_id: 'given' },
    { type: 'sourcemap', code_file: 'b.js', debug_id: 'own' },
  ])
})

test('the rate limit counts only what passes', () => {
  let now = 0
  const admit = createRateLimiter({ max: 3, windowMs: 60_000, dedupeMs: 5_000 }, () => now)
  const at = (time: number, key: string) => {
    now = time
    return admit(key)
  }
  // The calls run in order and share one limiter. With a limit of 3, the events at 0, 5,000 and
  // 5,001 fill the window.
  expect([at(0, 'a'), at(4_000, 'a'), at(5_000, 'a'), at(5_001, 'b'), at(5_002, 'c')]).toEqual([
    true,
    false, // the same event again
    true, // the refusal has not extended the time
    true,
    false, // the window is full
  ])
  // A window ends only when more than `windowMs` has passed: 60,000 still belongs to the first
  // one, 60,001 starts the next. The earlier refusals of `c` were not remembered, so it passes.
  expect([at(60_000, 'c'), at(60_001, 'c')]).toEqual([false, true])
})
