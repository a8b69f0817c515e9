import { site } from '@vostrala/site'
import { beforeEach, expect, test, vi } from 'vitest'
import type { RuntimeProfile } from '../runtime/profile'
import { installSessionHooks } from './index'
import { buildContentSecurityPolicy } from './response-headers'

const page = { getURL: () => 'http://localhost:5173/index.html' }
const elsewhere = { getURL: () => 'http://localhost:8080/index.html' }

type Headers = Record<string, string[]>
type Listener = (details: object, answer: (reply: never) => void) => void
type Rule = (contents: unknown, permission: string, ...rest: unknown[]) => boolean

/** Installs the rules, and returns functions that ask them as the shell would. */
function install(options: { profile?: RuntimeProfile; contents?: unknown; isArmed?: boolean } = {}) {
  const { profile = { kind: 'production', rendererUrl: null }, contents = page, isArmed = false } = options
  let beforeSend!: Listener, received!: Listener, request!: Rule, check!: Rule
  let pictures: string[] = []
  const session = {
    webRequest: {
      onBeforeRequest() {},
      onBeforeSendHeaders: (filter: { urls: string[] }, listener: Listener) => {
        pictures = filter.urls
        beforeSend = listener
      },
      onHeadersReceived: (listener: Listener) => void (received = listener),
    },
    setPermissionRequestHandler: (rule: Rule) => void (request = rule),
    setPermissionCheckHandler: (rule: Rule) => void (check = rule),
  }
  installSessionHooks({
    session: session as never,
    profile: () => profile,
    mainWindow: () => ({ webContents: contents }) as never,
    isMatchCaptureArmed: () => isArmed,
  })
  const answerOf = <T>(listener: Listener, details: object) => {
    let answer!: T
    listener(details, (reply) => void (answer = reply))
    return answer
  }
  return {
    pictures,
    send: (method: string) =>
      answerOf<{ requestHeaders?: object }>(beforeSend, { method, requestHeaders: { Accept: '*/*' } })
        .requestHeaders,
    receive: (url: string, responseHeaders: Headers) =>
      answerOf<{ responseHeaders: Headers }>(received, { url, responseHeaders }).responseHeaders,
    /** Returns the answers to a request and to a check of the same permission. */
    asks: (from: unknown, permission: string, type?: string, isMainFrame = true) => {
      const answer = vi.fn()
      request(from, permission, answer, {
        isMainFrame,
        ...(type !== undefined && { mediaTypes: type.split(',').filter(Boolean) }),
      })
      return [answer.mock.calls[0]![0], check(from, permission, '', { isMainFrame, mediaType: type })]
    },
  }
}

const policyOf = (kind: 'production' | 'development') =>
  buildContentSecurityPolicy(kind, { apiOrigin: 'https://api.test', socketUrl: 'wss://live.test/ws' })

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

test("the policy of the client's pages", () => {
  expect(policyOf('production')).toBe(
    "default-src 'self'; script-src 'self' 'wasm-unsafe-eval'; style-src 'self' 'unsafe-inline'; " +
      "img-src 'self' vsl-media: data: blob: https: https://api.test; font-src 'self' data:; " +
      "connect-src 'self' https://api.test wss://api.test https://live.test wss://live.test; " +
      "worker-src 'self' blob:; object-src 'none'; frame-src 'none'; base-uri 'none'; form-action 'none'",
  )
  expect(policyOf('development')).toContain(
    "connect-src 'self' ws: wss: http://localhost:* http://127.0.0.1:* https://api.test https://live.test;",
  )
})

test('every file gets our policy in place of its own; pages of the web keep theirs', () => {
  const { receive } = install()
  const own = { 'content-security-policy': ['default-src *'] }
  expect(receive('file:///anywhere/a.html', own)).toEqual({
    'Content-Security-Policy': [buildContentSecurityPolicy('production', site)],
  })
  expect(receive('https://www.vostrala.com/', own)).toEqual(own)
})

test('raw Chinese in a header arrives percent-encoded, whatever the header is for', () => {
  const raw = {
    'content-disposition': ['inline; filename="海报 1.png"'],
    location: ['/图/é.png?a=%20'],
    via: ['a', 'b'],
  }
  expect(install().receive('https://cdn.test/x', raw)).toEqual({
    'content-disposition': ['inline; filename="%E6%B5%B7%E6%8A%A5 1.png"'],
    location: ['/%E5%9B%BE/%C3%A9.png?a=%20'],
    via: ['a', 'b'],
  })
})

test.each([
  ['a picture', { 'content-type': ['image/png'] }, ['public, max-age=604800']],
  [
    'a picture with a rule of its own',
    { 'Content-Type': ['image/png'], 'cache-control': ['no-store'] },
    undefined,
  ],
  ['data', { 'Content-Type': ['application/json'] }, undefined],
])('caching of %s', (_case, headers, cached) => {
  expect(install().receive('https://cdn.test/x', headers)['Cache-Control']).toEqual(cached)
})

test("the partner's pictures are fetched as if from its panel", () => {
  const { pictures, send } = install()
  expect(pictures).toEqual([`https://${site.cloudAssetHost}/assets/*`])
  expect(send('GET')).toEqual({ Accept: '*/*', Referer: `https://${site.cloudPanelHost}/` })
  expect(send('POST')).toBeUndefined()
})

test.each([
  ['microphone', 'media', 'audio', false, [true, true]],
  ['camera', 'media', 'video', false, [false, false]],
  ['microphone with camera', 'media', 'audio,video', false, [false, false]],
  ['picture of a chosen screen', 'media', 'video', true, [true, true]],
  ['chosen screen, asked for without a type', 'media', '', true, [true, false]],
  ['media of no stated type', 'media', undefined, true, [false, false]],
  ['screen that was not chosen', 'display-capture', undefined, false, [false, false]],
  ['chosen screen', 'display-capture', undefined, true, [true, true]],
  ['place of the user', 'geolocation', undefined, true, [false, false]],
])('%s', (_case, permission, type, isArmed, answers) => {
  const { asks } = install({ isArmed })
  expect(asks(page, permission, type)).toEqual(answers)
  expect(asks(page, permission, type, false), 'a frame inside the page').toEqual([false, false])
  expect(asks(elsewhere, permission, type), 'another window').toEqual([false, false])
})

test.each([
  ['from the page server', page, true],
  ['from another server of this machine', elsewhere, false],
])('notifications of a page %s', (_case, contents, allowed) => {
  const profile: RuntimeProfile = { kind: 'development', rendererUrl: 'http://localhost:5173/' }
  expect(install({ profile, contents }).asks(contents, 'notifications')).toEqual([allowed, allowed])
})
