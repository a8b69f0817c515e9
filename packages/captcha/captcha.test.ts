/*
 * Checks the captcha code at three levels: the wrapped `fetch`, the queue around the widget, and
 * the composable that hands out tokens. Network replies, the widget and the clock are replaced, so
 * time limits and pauses of many seconds run at once and can be compared to the exact millisecond.
 * `settle` drives the clock for tests in which time must pass; the others simply await their
 * promise.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { createCaptcha } from '.'
import { captchaEndpoints, captchaFetch } from './captcha-fetch'
import { loadCaptchaWidget } from './widget'

/**
 * `vi.mock` is moved above the imports, so the functions its factory uses must be created by
 * `vi.hoisted` to exist by then.
 */
const widget = vi.hoisted(() => ({ solve: vi.fn(), reset: vi.fn() }))
vi.mock('@cap.js/widget', () => ({
  default: class {
    /**
     * All instances share these two functions, which lets a test script and count calls on a
     * widget that it never gets to see.
     */
    solve = widget.solve
    reset = widget.reset
  },
}))

const service = 'https://api.example.com/captcha/'
const inner = vi.fn<typeof fetch>()
const call = (path: string, init?: RequestInit) =>
  captchaFetch(inner)(service + path, { method: 'POST', ...init })

beforeEach(() => {
  vi.useFakeTimers()
  // The wrapper reads `location.href` as the base even for an absolute address, so `location` has
  // to exist.
  vi.stubGlobal('location', new URL('file:///app/index.html'))
  captchaEndpoints.add(service)
  // Some tests count the calls or choose a reply by that count, so earlier calls and replies must
  // be gone.
  inner.mockReset()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Returns the outcome of a promise, and after how many milliseconds it was settled. */
async function settle(promise: Promise<unknown>) {
  // Both handlers are attached before the clock moves, so a rejection on the way is never
  // unhandled. `after` is taken when the promise settles, not when the clock stops.
  const began = Date.now()
  const outcome = promise.then(
    (value) => ({ value, after: Date.now() - began }),
    (error) => ({ error, after: Date.now() - began }),
  )
  // Longer than the largest budget of 22 seconds, so each call under test has ended by then.
  await vi.advanceTimersByTimeAsync(60_000)
  return outcome
}

describe('the calls of the widget', () => {
  const down = (headers = {}) => new Response('', { status: 503, headers })

  test('a challenge is asked for again while the service recovers', async () => {
    // The count includes the current call, so the first two get a 503 and the third succeeds. The
    // pauses are 200 * 2^0 = 200 ms and 200 * 2^1 = 400 ms, which gives the 600 below.
    inner.mockImplementation(async () =>
      inner.mock.calls.length < 3 ? down() : Response.json({ token: 't' }),
    )
    const { value, after } = (await settle(call('challenge'))) as { value: Response; after: number }
    expect([await value.json(), after]).toEqual([{ token: 't' }, 600])
  })

  // Each row ends without a retry for its own reason. A `Retry-After` of 2 means 2000 ms, above
  // the longest pause of 1000 ms. A redeem isn't repeated even after a 503. A missing expiry
  // becomes `NaN`, which fails the range check just as 25 hours do.
  test.each([
    [
      'challenge',
      'asks for more patience than a user has',
      down({ 'Retry-After': '2' }),
      'challenge_http_503',
    ],
    ['challenge', 'answers nonsense', new Response('<html>'), 'challenge_parse_error'],
    ['redeem', 'is down', down(), 'redeem_http_503'],
    [
      'redeem',
      'gives a token that lasts longer than a day',
      Response.json({ success: true, token: 't', expires: Date.now() + 25 * 3_600_000 }),
      'invalid_expires',
    ],
    ['redeem', 'answers a list', Response.json([]), 'redeem_failed'],
    [
      'redeem',
      'gives a token without an end',
      Response.json({ success: true, token: 't' }),
      'invalid_expires',
    ],
  ])('%s fails at once when the service %s', async (kind, _what, reply, code) => {
    inner.mockResolvedValue(reply)
    expect(await settle(call(kind))).toMatchObject({ error: { code }, after: 0 })
    expect(inner).toHaveBeenCalledOnce()
  })

  test('a service that never answers costs one budget, not one for each attempt', async () => {
    inner.mockImplementation(
      (_input, init) =>
        new Promise((_, reject) =>
          init!.signal!.addEventListener('abort', () => reject(init!.signal!.reason)),
        ),
    )
    const outcome = await settle(call('challenge'))
    // The first attempt ends at 11,000 ms and a pause of 200 ms follows. The second gets only the
    // remaining 10,800 ms, so it ends at 22,000 and leaves no time for a third.
    expect(outcome).toMatchObject({ error: { code: 'challenge_headers_timeout' }, after: 22_000 })
    expect(inner).toHaveBeenCalledTimes(2)
  })

  test('a caller who gives up between two attempts gets their own reason', async () => {
    inner.mockImplementation(async () => down())
    const caller = new AbortController()
    // Falls inside the first pause, which would last until 200 ms. The abort ends the pause early,
    // and the next round throws the caller's reason before it fetches.
    setTimeout(() => caller.abort(new Error('left')), 100)
    const outcome = await settle(call('challenge', { signal: caller.signal }))
    expect(outcome).toMatchObject({ error: { message: 'left' }, after: 100 })
  })

  test("an expiry follows the server's clock, whatever this machine's says", async () => {
    const serverTime = new Date('2031-05-01T00:00:00Z')
    const headers = { Date: serverTime.toUTCString() }
    const expires = serverTime.getTime() + 600_000
    inner.mockResolvedValue(Response.json({ success: true, token: 't', expires }, { headers }))
    const body = await (await call('redeem')).json()
    // Of the 600,000 ms between the server's time and the expiry, 1000 are taken off as a margin
    // for clock skew. No fake time passes during the call.
    expect(Date.parse(body.expires) - Date.now()).toBe(599_000)
  })

  test('calls to other services are left alone', async () => {
    const reply = down()
    inner.mockResolvedValue(reply)
    const elsewhere = 'https://other.example.com/captcha/challenge'
    // The same object must come back. A handled call would have thrown on this 503.
    expect(await captchaFetch(inner)(elsewhere)).toBe(reply)
  })
})

describe('a proof for a protected call', () => {
  const config = { required: true, provider: 'cap', endpoint: service }
  const solver = { solve: async () => 'token', reset: vi.fn(), remove: vi.fn() }

  test('is not made when the server wants none', async () => {
    const load = vi.fn()
    const { token } = createCaptcha(async () => ({ ...config, required: false }), load)()
    expect(await token()).toBeUndefined()
    expect(load).not.toHaveBeenCalled()
  })

  test('comes from one widget, after a failed start too', async () => {
    const load = vi.fn(async () => solver)
    const fetchConfig = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(config)
    const { token } = createCaptcha(fetchConfig, load)()
    await expect(token()).rejects.toThrow('offline')
    // Both calls share one preparation, so the widget is loaded once. The failed start before them
    // must have dropped the rejected config, or this would fail with the same error.
    expect(await Promise.all([token(), token()])).toEqual(['token', 'token'])
    expect(load).toHaveBeenCalledExactlyOnceWith(service)
  })

  test('waits for the one before, whatever became of that', async () => {
    vi.stubGlobal('window', {})
    const after = (ms: number, result: object) => () =>
      new Promise((resolve) => setTimeout(resolve, ms, result))
    widget.solve.mockImplementationOnce(after(300, {})).mockImplementationOnce(after(100, { token: 't' }))
    const { solve } = await loadCaptchaWidget(service)
    // The second solve starts only when the first has ended: 300 + 100 = 400 ms. Side by side they
    // would take 300. The empty result makes the first fail, yet both are followed by a reset.
    expect(await settle(Promise.allSettled([solve(), solve()]))).toMatchObject({
      value: [{ reason: { message: 'Invalid solution' } }, { value: 't' }],
      after: 400,
    })
    expect(widget.reset).toHaveBeenCalledTimes(2)
  })

  test('leaves no widget behind when its view goes while that loads', async () => {
    const view = effectScope()
    // Running inside the scope is what registers the cleanup; without an active scope, none is set
    // up.
    const { token } = view.run(
      createCaptcha(
        async () => config,
        async () => solver,
      ),
    )!
    const proof = token()
    // The widget is still loading, so this cleanup finds nothing to remove. `start` sees the flag
    // once the load is done and removes the widget then, hence exactly one removal.
    view.stop()
    await expect(proof).rejects.toThrow('人机校验组件尚未就绪')
    expect(solver.remove).toHaveBeenCalledOnce()
  })

  // Either part alone is enough for a refusal. The check comes before the load, so the default
  // loader isn't reached.
  test.each([{ provider: 'other' }, { endpoint: '' }])('fails for a service like %o', async (part) => {
    const { token } = createCaptcha(async () => ({ ...config, ...part }))()
    await expect(token()).rejects.toThrow('客户端暂不支持服务端配置的人机校验方式')
  })
})
