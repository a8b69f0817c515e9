/*
 * Checks how thrown values of any kind become exception records, and how `safeSerialize` copies
 * what JSON has no form for. The first tests go through `exceptionChain` and `errorToException`,
 * which must give a record even for values that aren't errors. The later ones compare whole
 * copies, including the markers and the paths of repeated objects.
 */
import { expect, test } from 'vitest'
import { errorToException, exceptionChain } from './exceptions'
import { safeSerialize } from './serialize'

const chained = (cause: unknown) => new TypeError('top', { cause })
const selfCaused = new Error('loop')
// The chain must stop at a value it has already seen, or this error would be followed forever.
selfCaused.cause = selfCaused

// Each row holds a name, the thrown value, the expected pairs of type and text, and whether the
// record is marked synthetic. Only error-like values and strings continue a chain, so the cause 7
// adds no record.
test.each([
  ['a text', 'boom', [['Error', 'boom']], true],
  ['a plain record', { a: 1 }, [['NonError', '{"a":1}']], true],
  ['nothing', undefined, [['NonError', 'undefined']], true],
  [
    'causes, the deepest first',
    chained(new RangeError('mid', { cause: 'why' })),
    [
      ['Error', 'why'],
      ['RangeError', 'mid'],
      ['TypeError', 'top'],
    ],
    false,
  ],
  ['a cause that is a number', chained(7), [['TypeError', 'top']], false],
  ['its own cause', selfCaused, [['Error', 'loop']], false],
])('%s', (_case, value, expected, synthetic) => {
  const records = exceptionChain(value, 'manual', false)
  expect(records.map((record) => [record.type, record.value])).toEqual(expected)
  expect(records.at(-1)?.mechanism).toEqual({
    type: 'manual',
    handled: false,
    ...(synthetic && { synthetic: true }),
  })
  expect(records.slice(0, -1).every((record) => record.mechanism === undefined)).toBe(true)
})

test('an object that throws at every touch still gives a record', () => {
  // Reading `message` fails, so the value doesn't count as an error. Listing its keys fails as
  // well, and the record's text is then made from a marker.
  const hostile = new Proxy(
    {},
    {
      get: () => {
        throw new Error('no')
      },
      ownKeys: () => {
        throw new Error('no')
      },
    },
  )
  expect(errorToException(hostile).type).toBe('NonError')
})

test('what JSON cannot hold becomes a marker', () => {
  // The map is visited before `again`, so the object is written out there and the array gets only
  // a reference to that path.
  const shared = { n: 1 }
  const value: Record<string, unknown> = {
    missing: undefined,
    big: 10n,
    nan: Number.NaN,
    map: new Map<unknown, unknown>([
      ['k', shared],
      ['sessionCookie', 'x'],
    ]),
    again: [shared],
    set: new Set([1]),
    bytes: new Uint8Array([1, 2, 3]).subarray(1),
    date: new Date(Number.NaN),
    headers: new Headers({ 'Set-Cookie': 'x', Accept: 'y' }),
    Cookies: 'x',
    cookieEnabled: true,
    get broken() {
      throw new Error('no')
    },
  }
  // The object can refer to itself only once it exists. Its path is the root, hence the reference
  // `$`.
  value.self = value
  expect(safeSerialize(value)).toEqual({
    missing: { $type: 'undefined' },
    big: { $type: 'bigint', value: '10' },
    nan: { $type: 'number', value: 'NaN' },
    map: { $type: 'Map', entries: [['k', { n: 1 }]] },
    again: [{ $ref: '$["map"].entries[0].value' }],
    set: { $type: 'Set', values: [1] },
    bytes: { $type: 'Uint8Array', bytes: [2, 3] },
    date: { $type: 'Date', value: 'Invalid Date' },
    headers: { accept: 'y' },
    cookieEnabled: true,
    broken: { $unavailable: 'Error: no' },
    self: { $ref: '$' },
  })
})

// `name` comes from the prototype of TypeError, so a copy of own keys alone would lose it.
test('an error keeps what it only inherits', () => {
  expect(safeSerialize(new TypeError('bad'))).toMatchObject({ name: 'TypeError', message: 'bad' })
})
