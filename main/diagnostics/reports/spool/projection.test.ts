/*
 * Checks which members the projections let through and how they shrink data that exceeds the byte
 * budget. The sizes are chosen so that each case reaches one particular way of shrinking, so they
 * depend on the limits in `projection.ts`.
 */
import { expect, test } from 'vitest'
import { feedbackProjection, signalProjection } from './projection'

/**
 * Must equal `BUDGET` in `projection.ts`, which isn't exported.
 */
const BUDGET = 229_376
const sizeOf = (value: unknown) => JSON.stringify(value).length

// Each event has a single member, so a refused member leaves an empty object.
test.each([
  ['a short text', { phase: 'x'.repeat(256) }, true],
  ['a long text', { phase: 'x'.repeat(257) }, false],
  ['two lines', { phase: 'a\nb' }, false],
  ['free text', { Message: 'a' }, false],
  ['a place on the disk', { log_path: 'a' }, false],
  ['a secret', { refreshToken: 'a' }, false],
  ['the way to a peer', { path: 'relay' }, true],
  ['a path', { path: '/home/me' }, false],
  ['no number', { rtt_ms: NaN }, false],
  ['nothing', { rtt_ms: null }, true],
])('%s', (_case, event, isKept) => {
  expect(signalProjection(event, [])).toEqual(isKept ? event : {})
})

test('of a history only known members stay, and no secret in them', () => {
  const history = { events: [{ kind: 'joined hunter2' }], network_test: {}, scope: 'room' }
  expect(feedbackProjection(history, ['hunter2'])).toEqual({
    scope: 'room',
    events: [{ kind: 'joined [REDACTED]' }],
    feedback_projection: { scope: 'bounded_redacted_metadata', dropped: {} },
  })
})

test('what is too large loses its oldest entries, list by list', () => {
  // Each `é` takes two bytes in UTF-8, so a budget counted in characters would let through nearly
  // twice as much.
  const entries = (count: number, bytes: number) =>
    Array.from({ length: count }, (_, index) => ({ index, fill: Array(bytes / 200).fill('é'.repeat(98)) }))
  // The samples take about 200,000 bytes, part of the events fills the rest, and `runtime` keeps
  // just its two ends.
  const history = { events: entries(50, 1000), samples: entries(100, 2000), runtime: entries(30, 1000) }
  const { feedback_projection, ...rest } = feedbackProjection(history, []) as Record<string, any>
  const { dropped } = feedback_projection
  expect(dropped).toMatchObject({ runtime: 28, events: expect.any(Number) })
  expect(rest.runtime.map(({ index }: { index: number }) => index)).toEqual([0, 29])
  // Index 0 stays and the entries after it are dropped, so the next one left is `dropped.events +
  // 1`.
  expect(rest.events[1].index).toBe(dropped.events + 1)
  expect(rest.samples).toHaveLength(100)
  const size = Buffer.byteLength(JSON.stringify(rest))
  expect([size <= BUDGET, size > BUDGET - 2200]).toEqual([true, true])
})

test('elsewhere the largest lists are halved, and what is still too large is given up', () => {
  const records = Array.from({ length: 400 }, () => ({
    kind: 'x'.repeat(250),
    more: 'y'.repeat(250),
    z: 'z'.repeat(250),
  }))
  // About 311,000 bytes are too many. One cut removes floor((400 - 3) / 2) = 198 records, and the
  // remaining 202 fit.
  const cut = signalProjection({ helper: { records } }, []) as { helper: { records: unknown[] } }
  expect(cut.helper.records).toHaveLength(202)
  // 128 members is the most a record may keep, so none is removed by count, and there is no long
  // list to cut.
  const members = Object.fromEntries(Array.from({ length: 128 }, (_, index) => [index, 'x'.repeat(250)]))
  const wide = Object.fromEntries(Array.from({ length: 10 }, (_, index) => [index, members]))
  expect(sizeOf(wide)).toBeGreaterThan(BUDGET)
  expect(signalProjection(wide, [])).toEqual({})
})
