import { expect, test } from 'vitest'
import { resolveRuntimeProfile, runtimeAppName } from './profile'
import { isAppPageUrl, isTrustedAppPage } from './url-policy'

test.each([
  ['packaged', { isPackaged: true }, 'production', null],
  ['from the repository', { isPackaged: false }, 'preview', null],
  ['declared preview wins over packaged', { isPackaged: true, declared: 'preview' }, 'preview', null],
  [
    'a page server here',
    { isPackaged: false, rendererUrl: 'https://127.0.0.1:5173' },
    'development',
    'https://127.0.0.1:5173/',
  ],
])('%s', (_case, inputs, kind, rendererUrl) => {
  expect(resolveRuntimeProfile(inputs)).toEqual({ kind, rendererUrl })
})

test.each([
  ['an unknown runtime', { declared: 'staging' }, 'staging'],
  ['a page server elsewhere', { rendererUrl: 'http://192.168.1.5:5173' }, 'file://'],
  ['a page server with credentials', { rendererUrl: 'http://me:secret@localhost:5173' }, 'file://'],
  ['development without a page server', { declared: 'development' }, 'file://'],
  ['an edition origin with a path', { wandertuftOrigin: 'https://example.com/app' }, '非法絮行草资源来源'],
])('%s stops the start', (_case, inputs, text) => {
  expect(() => resolveRuntimeProfile({ isPackaged: true, ...inputs })).toThrow(text)
})

test('each kind has its own user-data directory', () => {
  const kinds = ['production', 'preview', 'development', 'wandertuft'] as const
  expect(kinds.map(runtimeAppName)).toEqual([
    'vostrala',
    'vostrala-preview',
    'vostrala-dev',
    'vostrala-wandertuft',
  ])
})

test('in development any page of this machine is ours, but only the page server is trusted', () => {
  const profile = resolveRuntimeProfile({ isPackaged: false, rendererUrl: 'http://localhost:5173' })
  const other = 'http://localhost:8080/index.html'
  expect([isAppPageUrl(profile, other), isTrustedAppPage(profile, other)]).toEqual([true, false])
})
