/*
 * These tests drive the error hooks with window events and direct calls, and read the reports that
 * reach the stubbed `reportError` of the bridge. Every test works on freshly loaded modules and a
 * stubbed `fetch`. Breadcrumbs can be seen only inside a report, so the `breadcrumbs` helper
 * captures one more error and returns the trail that came with it. A report that starts while
 * another is being sent is dropped, so tests that need a second one first wait with `settled`.
 */
import type { RendererErrorReport } from '@vostrala/obs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type * as ErrorsModule from './index'

type Errors = typeof ErrorsModule

let errors: Errors
let uninstall: () => void
const reportError = vi.fn(async (_report: RendererErrorReport) => {})
const request = vi.fn(async (_input: unknown, _init?: RequestInit) => new Response())

beforeEach(async () => {
  // Breadcrumbs are kept as long as the page lives, so each test loads the modules again.
  vi.resetModules()
  errors = await import('./index')
  vi.stubGlobal('vostrala', { app: { reportError } })
  // Must come before `installErrorHooks`, which wraps the `fetch` that it finds at that moment.
  vi.stubGlobal('fetch', request)
  uninstall = errors.installErrorHooks()
})
afterEach(() => {
  // Removes only the two window listeners. The wrapped `fetch` goes away with `unstubAllGlobals`,
  // so wrappers don't pile up from test to test.
  uninstall()
  vi.unstubAllGlobals()
  vi.resetAllMocks()
})

const reports = () => reportError.mock.calls.map(([report]) => report)
/**
 * A timer runs after all waiting promise callbacks, so by then a report to the stub has ended and
 * `reporting` is false again.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))
const breadcrumbs = async () => {
  await settled()
  errors.captureException(new Error('tell'), 'renderer:test')
  // No wait is needed here, because `captureException` calls `reportError` before its first
  // `await` gives way.
  return reports()
    .at(-1)!
    .breadcrumbs.map(({ category, level, message }) => [category, level, message])
}

function reject(reason: unknown) {
  // `onRejection` takes the reason from this property. A promise that is really left rejected
  // would make Vitest fail the run.
  window.dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason }))
}

test('a caught error is told with its surroundings', () => {
  errors.addBreadcrumb('navigation', '/lobby')
  errors.captureException(new TypeError('bad'), 'renderer:overlay:leave')
  expect(reports()).toMatchObject([
    {
      exceptions: [{ type: 'TypeError', value: 'bad', mechanism: { type: 'manual', handled: true } }],
      where: 'renderer:overlay:leave',
      mechanism: 'manual',
      handled: true,
      breadcrumbs: [{ category: 'navigation', level: 'info', message: '/lobby' }],
      url: location.href,
      userAgent: navigator.userAgent,
      extra: { raw_error: { message: 'bad' }, browser_environment: { location: { href: location.href } } },
      message: 'TypeError: bad',
      stack: expect.stringContaining('bad'),
    },
  ])
  // The stack of this error names a file, so the report does without the list of scripts.
  expect(reports()[0]!.extra).not.toHaveProperty('loaded_scripts')
})

test('one report at a time, also after one that failed', async () => {
  // Fails both attempts of a report, with and without the raw error, so that only the `finally`
  // block can let the next report through.
  reportError.mockRejectedValue(new Error('closed'))
  errors.captureException('first', 'renderer:test')
  // Comes while the first report still waits for its answer, so it is ignored and not queued.
  errors.captureException('dropped', 'renderer:test')
  await settled()
  // Also forgets the earlier calls, which is why only the last error is expected below.
  reportError.mockReset()
  errors.captureException('second', 'renderer:test')
  expect(reports().map((report) => report.message)).toEqual(['Error: second'])
})

test('what cannot cross the bridge stays behind, the report does not', async () => {
  reportError.mockImplementationOnce(() => {
    throw new Error('nested too deeply')
  })
  errors.captureException(new Error('x'), 'renderer:test')
  await settled()
  // The call that threw is recorded too, at index 0. The second attempt, without the raw data, is
  // at index 1.
  expect(reports()[1]).toMatchObject({ message: 'Error: x', extra: { browser_environment: {} } })
  expect(reports()[1]!.extra).not.toHaveProperty('raw_error')
})

test('a rejection with a text is told with the page’s scripts', () => {
  // A text has no stack and so no file, which is what adds the facts about scripts to `extra`.
  reject('boom')
  expect(reports()).toMatchObject([
    {
      exceptions: [
        {
          type: 'Error',
          value: 'boom',
          mechanism: { type: 'onunhandledrejection', handled: false, synthetic: true },
        },
      ],
      where: 'renderer:promise',
      extra: { error_origin: 'unknown', loaded_script_count: 0, raw_error_event: { reason: 'boom' } },
    },
  ])
})

test('aborts leave breadcrumbs only', async () => {
  reject(new DOMException('进入房间已取消', 'AbortError'))
  // A message of spaces counts as missing, so the breadcrumb falls back to `AbortError`.
  errors.viewErrorHandler({ name: 'AbortError', message: ' ' }, null, 'setup')
  expect(reportError).not.toHaveBeenCalled()
  expect(await breadcrumbs()).toEqual([
    ['promise.abort', 'info', '进入房间已取消'],
    ['vue.abort', 'info', 'AbortError'],
  ])
})

test('an error event without an error is told by its texts and its place', () => {
  window.dispatchEvent(
    new ErrorEvent('error', { message: 'Script error.', filename: 'https://x/a.js', lineno: 3 }),
  )
  const [report] = reports()
  expect(report!.exceptions).toEqual([
    {
      type: 'Error',
      value: 'Script error.',
      mechanism: { type: 'onerror', handled: false, synthetic: true },
      stacktrace: { frames: [{ filename: 'https://x/a.js', function: '?', lineno: 3, in_app: true }] },
    },
  ])
  // The breadcrumb is added before the report is built, so the report contains it. The event's
  // column is 0, which becomes `undefined` and is left out of the JSON.
  expect(JSON.parse(report!.breadcrumbs.at(-1)!.message)).toEqual({
    type: 'error',
    source: 'onerror',
    message: 'Script error.',
    filename: 'https://x/a.js',
    lineno: 3,
  })
})

test.each([
  [{ isCap: true, code: 23, message: 'late' }, 'timeout'],
  [{ isCap: true, code: 'redeem_http_503' }, 'redeem_http_503'],
  [{ isCap: true }, 'unknown'],
])('a captcha failure of %j', (detail, code) => {
  // The event has a `detail` but no `error`, `message` or `filename`, which leads it to the
  // captcha branch. Code 23 becomes `timeout`, a text is kept, and a missing code gives `unknown`.
  window.dispatchEvent(new CustomEvent('error', { detail }))
  expect(reports()[0]).toMatchObject({
    where: 'renderer',
    exceptions: [{ type: 'CaptchaError', value: `[${code}] ${JSON.stringify(detail)}` }],
  })
})

test('an element’s own error event is no failure of the page', async () => {
  window.dispatchEvent(new CustomEvent('error', { detail: 'x' }))
  expect(reportError).not.toHaveBeenCalled()
  expect(await breadcrumbs()).toEqual([['dom.error', 'warning', 'error']])
})

test('requests leave breadcrumbs and pass unchanged', async () => {
  const init = { method: 'post' }
  const answer = new Response('', { status: 404, headers: { 'X-Request-Id': 'r-1' } })
  request.mockResolvedValueOnce(answer)
  expect(await fetch('/a', init)).toBe(answer)
  expect(request).toHaveBeenLastCalledWith('/a', init)
  // This answer has a request id as well, but its breadcrumb must not show it, because only
  // statuses from 400 on add the id.
  request.mockResolvedValue(new Response('', { headers: { 'X-Request-Id': 'r-2' } }))
  await fetch(new URL('https://x/b'))
  // Leaves no breadcrumb, because its address contains `/envelope/`. Hence three entries for four
  // requests.
  await fetch('https://x/api/1/envelope/')
  request.mockRejectedValueOnce(new TypeError('offline'))
  await expect(fetch(new Request('https://x/c', { method: 'PUT' }))).rejects.toThrow('offline')
  expect(await breadcrumbs()).toEqual([
    ['http', 'warning', 'POST /a → 404 [X-Request-Id: r-1]'],
    ['http', 'info', 'GET https://x/b → 200'],
    ['http', 'warning', 'PUT https://x/c → 失败'],
  ])
})

test('the next account’s reports don’t tell where the one before has been', async () => {
  // Imported here and not at the top, because `resetModules` makes new instances: the breadcrumbs
  // listen to the token of this one only.
  const { setToken } = await import('../request/credentials')
  Object.assign(window.vostrala, { prefs: { set: async () => {} } })
  await setToken('token-1')
  errors.addBreadcrumb('navigation', '/room/7')
  await setToken('token-2')
  expect(await breadcrumbs()).toEqual([])
})

test('the last 200 breadcrumbs are kept', async () => {
  // Adds 201 breadcrumbs, from 0 to 200, so exactly the first one is pushed out and `1` becomes
  // the oldest.
  for (let index = 0; index <= 200; index++) errors.addBreadcrumb('navigation', String(index))
  const kept = await breadcrumbs()
  expect([kept.length, kept[0]![2]]).toEqual([200, '1'])
})
