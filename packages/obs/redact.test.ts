/*
 * Checks that secrets are replaced while the text around them stays as it was. The table covers
 * addresses, JSON text, bearer values and known secrets. The last test parses the result of
 * `writeRedacted`, which also shows that it is still valid JSON.
 */
import { expect, test } from 'vitest'
import { redactSecrets, writeRedacted } from './redact'

// In a nested address the level decides where a value ends: after `pwd%3D`, `%2526` is part of the
// password, but `%26` ends it.
test.each([
  ['/room/42?pwd=a%26b%20c&tab=1#top', '/room/42?pwd=[REDACTED]&tab=1#top'],
  ["/room/42?pwd=it's", '/room/42?pwd=[REDACTED]'],
  ['#access_token=abc&expires=1', '#access_token=[REDACTED]&expires=1'],
  [
    'https://h/login?next=%2Froom%2F42%3Fpwd%3Da%2526b%26tab%3D1&x=2',
    'https://h/login?next=%2Froom%2F42%3Fpwd%3D[REDACTED]%26tab%3D1&x=2',
  ],
  [
    'https://h/?u=%2Fa%3Fnext%3D%252Froom%253Fpwd%253Dx%252526y%2526tab%253D1%26k%3D2&z=3',
    'https://h/?u=%2Fa%3Fnext%3D%252Froom%253Fpwd%253D[REDACTED]%2526tab%253D1%26k%3D2&z=3',
  ],
  ['<a href="/x?a=1&amp;token=abc&amp;b=2">', '<a href="/x?a=1&amp;token=[REDACTED]&amp;b=2">'],
  ['{"password":"a\\"b","n":1}', '{"password":"[REDACTED]","n":1}'],
  ['{"url":"/room/42?pwd=abc","n":1}', '{"url":"/room/42?pwd=[REDACTED]","n":1}'],
  ['authorization: Bearer abc.d-f=, next', 'authorization: Bearer [REDACTED], next'],
  ['left with tok/1 and tok%2F1', 'left with [REDACTED] and [REDACTED]'],
  ['Unexpected token = in JSON, csrftoken=1', 'Unexpected token = in JSON, csrftoken=1'],
])('%s', (text, expected) => {
  // The empty secret must be skipped, since replacing an empty text would put a marker between all
  // characters.
  expect(redactSecrets(text, ['', 'tok/1'])).toBe(expected)
})

test('a report keeps its form', () => {
  const report = { list: [{ password: 'x', 'GET /a?token=x': 1 }], Cookie: 'x', cookieEnabled: true, n: null }
  expect(JSON.parse(writeRedacted(report, []))).toEqual({
    list: [{ password: '[REDACTED]', 'GET /a?token=[REDACTED]': 1 }],
    cookieEnabled: true,
    n: null,
  })
})
