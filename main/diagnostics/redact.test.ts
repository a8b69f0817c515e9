/*
 * Checks that redaction removes secrets from single texts and from nested records while leaving
 * harmless neighbours readable. The table pairs each input with its exact output, so a pattern
 * that takes too much fails as surely as one that takes too little. The last test guards the
 * running time on long blanks.
 */
import { expect, test } from 'vitest'
import { redactObject, redactText } from './redact'

test.each([
  ['a known secret', 'join s3cret-token now', 'join [REDACTED] now'],
  ['a known one too short to look for', 'room 12345', 'room 12345'],
  ['a bearer', 'sent bearer ab.c-d_e~f+/g== twice', 'sent Bearer [REDACTED] twice'],
  ['a header', 'Authorization: Basic dXNlcjpwYXNz', 'Authorization: [REDACTED]'],
  ['every cookie', 'Cookie: a="1 2"; sid=xyz\nnext', 'Cookie: [REDACTED]\nnext'],
  ['a query', '?password=x&room=7', '?password=[REDACTED]&room=7'],
  ['an argument', '--network-secret "a b" --port 7', '--network-secret [REDACTED] --port 7'],
  ['a list of arguments', '["--network-secret", "a b", "-v"]', '["--network-secret", [REDACTED], "-v"]'],
  ['JSON', '{"api_key":"a\\"b","id":7}', '{"api_key":[REDACTED],"id":7}'],
  [
    'JSON in JSON',
    '{"m":"{\\"token\\":\\"a b\\",\\"id\\":7}"}',
    '{"m":"{\\"token\\":[REDACTED],\\"id\\":7}"}',
  ],
  ['a debug print', 'network_secret: Some("a b"), id: 7', 'network_secret: Some([REDACTED]), id: 7'],
  ['a longer word', 'tokens: 5, my_token=6', 'tokens: 5, my_token=6'],
  ['an address', 'GET https://me:pw@host/x', 'GET https://[REDACTED]@host/x'],
  ['a proxy', '{"via":"socks5://pw@host:1","to":"a@b"}', '{"via":"socks5://[REDACTED]@host:1","to":"a@b"}'],
])('%s in a text', (_case, text, expected) => {
  // `12345` has five characters, one below the minimum of six, so `room 12345` stays as it is.
  const secrets = ['', '12345', 's3cret-token']
  expect(redactText(text, secrets)).toBe(expected)
  // A second pass must change nothing, although the marker now stands where a value is expected,
  // as in `password=[REDACTED]`.
  expect(redactText(expected, secrets)).toBe(expected)
})

test('a record keeps its keys; what stands under a telling one goes whole', () => {
  const record = {
    refresh_token: { any: 5 },
    Environment: ['A=1'],
    tokens: 7,
    args: ['--name', 'x', '--network-secret', 'abc'],
    list: [{ line: 'token=abc' }, null, true],
  }
  // `tokens` keeps its 7 because the key pattern must match to the end of the name. `abc` goes
  // only because the item before it is a flag; no known secrets are passed.
  expect(redactObject(record, [])).toEqual({
    refresh_token: '[REDACTED]',
    Environment: '[REDACTED]',
    tokens: 7,
    args: ['--name', 'x', '--network-secret', '[REDACTED]'],
    list: [{ line: 'token=[REDACTED]' }, null, true],
  })
})

// Restarting the search at each of 200,000 blanks would cost about 20 billion steps.
test.each(['token', 'authorization: Basic', 'cookie:', 'Bearer'])('a long gap after “%s”', (word) => {
  const text = `${word}${' '.repeat(200_000)}`
  const startedAt = performance.now()
  redactText(text, [])
  expect(performance.now() - startedAt).toBeLessThan(10_000)
})
