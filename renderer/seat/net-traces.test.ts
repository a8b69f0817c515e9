/*
 * Follows traces and join reports from the mocked main process to the server requests. Traces wait
 * in a queue for each room, and one shared timer flushes them in batches. The tests number the
 * traces, so that the sent ranges show which were dropped, repeated or held back. Join reports
 * bypass the queue and are not retried.
 */
import { expect, test } from 'vitest'
import { resetAccountData } from '../core/data'
import { flushNetTrace } from './net-traces'
import { holdNext, pass, switchAccount, useTestNetwork } from './network.fixture'

const net = useTestNetwork()
const at = '2026-05-01T20:00:00Z'

function trace(roomId: number, first: number, last = first) {
  for (let n = first; n <= last; n++)
    net.main.traces.push({ roomId: String(roomId), kind: 'net.rung', at, data: { n } })
}
/** Returns the sent batches, each as its room and the numbers of its first and last trace. */
const posted = () =>
  net.server.events.mock.calls.map(
    ([room, { events }]) => `${room}: ${events[0]!.data.n}-${events.at(-1)!.data.n}`,
  )

test('the newest 200 go out 2 s after the first, in batches of 50', async () => {
  trace(7, 1)
  await pass(1999)
  // These traces don't postpone the flush that the first one has armed. Of the 230 waiting, the
  // limit keeps the newest 200, so 1 to 30 are dropped.
  trace(7, 2, 230)
  expect(posted()).toEqual([])
  await pass(1)
  expect(posted()).toEqual(['7: 31-80', '7: 81-130', '7: 131-180', '7: 181-230'])
  expect(net.server.events.mock.calls[0]![1].events[0]).toEqual({ kind: 'net.rung', at, data: { n: 31 } })
})

test('a refused room holds back no other, and is tried again after 30 s', async () => {
  net.server.events.mockRejectedValueOnce(new Error('offline'))
  trace(7, 1)
  trace(8, 2)
  // The first flush runs at 2 s and the retry 30 s after it, at 32 s.
  await pass(31_999)
  expect(posted()).toEqual(['7: 1-1', '8: 2-2'])
  await pass(1)
  expect(posted().slice(2)).toEqual(['7: 1-1'])
})

test('what comes during a flush is sent once, also when it pushes the batch out of the queue', async () => {
  const post = holdNext(net.server.events)
  trace(7, 1, 50)
  const flush = flushNetTrace()
  // With 240 traces the limit drops 1 to 40 while 1 to 50 are being sent. Only 41 to 50 are then
  // left to remove; removing 50 by position would also lose 51 to 90.
  trace(7, 51, 240)
  // The running flush listed its rooms before this one came, so room 8 waits for the next flush.
  trace(8, 1)
  await pass(2000)
  expect(flushNetTrace()).toBe(flush)
  post.resolve(undefined)
  await pass(2000)
  expect(posted()).toEqual(['7: 1-50', '7: 51-100', '7: 101-150', '7: 151-200', '7: 201-240', '8: 1-1'])
})

test('no trace is sent under the next account, or under none', async () => {
  const post = holdNext(net.server.events)
  trace(7, 1, 60)
  trace(8, 1)
  await pass(2000)
  // The reset empties the queue and forgets the held flush. Otherwise the next account's trace
  // would have to wait for it.
  resetAccountData()
  trace(7, 61)
  await pass(2000)
  switchAccount(2)
  trace(9, 1)
  await pass(2000)
  post.resolve(undefined)
  await pass(60_000)
  expect(posted()).toEqual(['7: 1-50', '9: 1-1'])
})

test("a join report goes out once, in the server's names and without the core's log", async () => {
  net.server.report.mockRejectedValue(new Error('offline'))
  const same = { provider: 'mock', outcome: 'failed' as const, rung: 1, diagnostics: [] }
  net.main.reports.push({
    ...same,
    roomId: '7',
    rungName: 'udp-relay',
    elapsedMs: 900,
    errorClass: 'port_conflict',
    coreTail: ['log'],
  })
  await pass(60_000)
  const renamed = { rung_name: 'udp-relay', elapsed_ms: 900, error_class: 'port_conflict' }
  // `coreTail` is left out, and the single call after 60 s shows that the failure caused no retry.
  expect(net.server.report.mock.calls).toEqual([
    [7, { ...same, ...renamed, kind: 'join', backend_version: '1.2.3', platform: 'win32' }],
  ])
})
