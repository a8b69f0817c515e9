import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { serveErrorReports } from './channel'
import { createMainErrors } from './main-reporter'
import { installProcessErrorHandlers } from './process-hooks'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function setUp() {
  const post = vi.fn(async (_url: string, _init: RequestInit): Promise<unknown> => undefined)
  const errors = createMainErrors({ fetch: post })
  const events = () =>
    post.mock.calls.map(([, init]) => JSON.parse(String(init.body).split('\n')[2]!) as Record<string, any>)
  let report: (payload: unknown) => unknown = () => {}
  serveErrorReports(
    {
      handle: (_channel: string, handler: any) =>
        (report = (payload) => handler.run(handler.read(payload), {})),
    },
    errors,
  )
  return { errors, post, events, report: (payload: unknown) => report(payload) }
}

const exception = (value: string, more = {}) => ({ type: 'Error', value, ...more })

test('events name the client, its device and its user, and carry no token of any account', () => {
  const { errors, events } = setUp()
  errors.captureMainError({ error: new Error('early') })
  errors.configureMainReporter({ version: '1.2.3', platform: 'win32', arch: 'x64', deviceId: 'dev-1' })
  errors.setReportUserSource(() => 42)
  errors.setReportSecretSource(() => ['tok-1'])
  errors.captureMainError({ error: new Error('late tok-1') })
  expect(events()).toMatchObject([
    { release: 'vostrala@unknown', tags: { where: 'main' } },
    {
      release: 'vostrala@1.2.3',
      tags: { platform: 'win32', arch: 'x64', device_id: 'dev-1' },
      user: { id: '42' },
      exception: { values: [{ value: 'late [REDACTED]' }] },
    },
  ])
})

test('the same error goes out once a minute, and twenty errors in all', () => {
  const { errors, post } = setUp()
  const again = new Error('again')
  errors.captureMainError({ error: again })
  errors.captureMainError({ error: again })
  expect(post).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(60_000)
  errors.captureMainError({ error: again })
  expect(post).toHaveBeenCalledTimes(2)
  for (let index = 0; index < 30; index++) errors.captureMainError({ error: `error ${index}` })
  expect(post).toHaveBeenCalledTimes(20)
  errors.configureMainReporter({ version: '2' })
  errors.captureMainError({ error: again })
  expect(post).toHaveBeenCalledTimes(21)
})

test('a page report keeps its well-formed parts', async () => {
  const { report, events } = setUp()
  await report({
    exceptions: [
      { type: 'Error' },
      exception('x', {
        stacktrace: { frames: [{ filename: 'a.js', lineno: 'two', colno: 3 }, { function: 'f' }] },
        mechanism: { type: 'manual', synthetic: 'yes' },
      }),
    ],
    debugIds: { 'a.js': '0'.repeat(32), 'b.js': '<script>' },
    breadcrumbs: [{ message: 'hello' }, { category: 'http' }],
    url: 5,
    extra: ['list'],
  })
  const [event] = events()
  expect(event).toMatchObject({
    tags: { where: 'renderer' },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'x',
          stacktrace: { frames: [{ filename: 'a.js', function: '?', colno: 3, in_app: true }] },
          mechanism: { type: 'manual', handled: true },
        },
      ],
    },
    debug_meta: { images: [{ code_file: 'a.js' }] },
    breadcrumbs: { values: [{ message: 'hello', category: 'renderer', level: 'info' }] },
  })
  expect(event!.request).toBeUndefined()
})

test.each([null, 'x', [], { exceptions: [{ type: 'Error' }], stack: 'x' }])(
  'a page report of %j sends nothing',
  async (payload) => {
    const { report, post } = setUp()
    await report(payload)
    expect(post).not.toHaveBeenCalled()
  },
)

const captcha = (code: string) => ({
  type: 'CaptchaError',
  value: `[${code}] {}`,
  mechanism: { type: 'captcha', handled: true, synthetic: true },
})
const resizeLoop = exception('ResizeObserver loop completed with undelivered notifications.', {
  mechanism: { type: 'onerror', handled: false, synthetic: true },
})

test.each([
  ['the resize loop', resizeLoop, 'renderer', ['vsl-client-resize-observer-loop']],
  ['the resize loop seen elsewhere', resizeLoop, 'renderer:promise', undefined],
  ['a captcha failure', captcha('redeem_http_503'), 'renderer', ['vsl-client-captcha', 'redeem_http_503']],
  ['a captcha failure of no known kind', captcha('http_503'), 'renderer', ['vsl-client-captcha', 'other']],
  ['any other error', exception('x'), 'renderer', undefined],
])('%s is grouped', async (_case, last, where, fingerprint) => {
  const { report, events } = setUp()
  await report({ exceptions: [last], where })
  expect(events()[0]!.fingerprint).toEqual(fingerprint)
})

test('uncaught errors are printed once a second and all reported; the process lives on', () => {
  const print = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { errors, events } = setUp()
  const target = new EventEmitter()
  installProcessErrorHandlers(target as unknown as NodeJS.Process, errors)
  target.emit('uncaughtException', new Error('one'))
  target.emit('unhandledRejection', 'two')
  expect(print).toHaveBeenCalledTimes(1)
  expect(events()).toMatchObject([
    {
      tags: { where: 'main' },
      exception: { values: [{ mechanism: { type: 'uncaughtException', handled: false } }] },
    },
    { tags: { where: 'main:promise' }, exception: { values: [{ type: 'Error', value: 'two' }] } },
  ])

  errors.setReportUserSource(() => {
    throw new Error('broken')
  })
  expect(() => target.emit('uncaughtException', new Error('three'))).not.toThrow()
})
