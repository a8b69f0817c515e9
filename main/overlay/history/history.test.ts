import { expect, test } from 'vitest'
import { initialOverlayState, type OverlayState } from '../../../bridge'
import { PeerLatencySettler } from '../quality/latency-settler'
import { ManualClock, teammate } from '../scripted-network.fixture'
import { broadcastRelayDelta, sanitizeBroadcastRelay } from './broadcast-relay'
import { OverlayHistory } from './history'

function history() {
  const clock = new ManualClock()
  return { clock, history: new OverlayHistory(clock) }
}
const sample = { virtualIp: '10.20.0.1', peers: [teammate], rxBytes: 1, txBytes: 2 }

test('keeps half an hour, thins samples, and says what its caps cost', () => {
  const { clock, history: log } = history()
  log.begin('42')
  for (let i = 0; i < 300; i += 1) log.event('http', { status: 200 })
  for (let i = 0; i < 10; i += 1) {
    log.sample({ ...sample, peers: Array(40).fill(teammate) }, initialOverlayState)
    clock.pass(2_500)
  }
  const kept = log.snapshot()
  expect(kept.events.map((event) => event.kind).filter((kind) => kind !== 'http')).toEqual([
    'attempt_started',
  ])
  expect(kept.dropped).toEqual({ events: 44, samples: 0, peers: 40, runtime: 0 })
  expect([kept.samples.length, kept.samples[0]?.peers.length]).toEqual([5, 32])
  clock.pass(1_800_000)
  expect(log.snapshot()).toMatchObject({ events: [], samples: [] })
})

test('a snapshot for a room holds that room alone, and none of the isolated test', () => {
  const { history: log } = history()
  log.begin('42')
  log.step('core_start')
  log.begin('network-test:1')
  log.step('host_prepare')
  expect(log.snapshot('42')).toMatchObject({
    active_step: null,
    events: [
      { kind: 'attempt_started' },
      { kind: 'step_started' },
      { kind: 'step_finished', step: 'core_start', result: 'superseded' },
    ],
  })
  expect(log.snapshot().active_step).toMatchObject({ step: 'host_prepare', room_id: null })
})

test('quality evidence names the measured connection and nothing that looks wrong', () => {
  const { history: log } = history()
  const stats = { rtt_ms: 5, p95_ms: NaN, jitter_ms: 1, loss_pct: 0, up_loss_pct: 0, sent: 9, received: 9 }
  const quality = { anchor: stats, node: null, listening: true, probeContext: { responder: 1 } }
  const state: OverlayState = { ...initialOverlayState, quality, rungName: 'relay@udp' }
  const measured = { ...sample, coreAttemptId: 'core-1', localPeerRef: 'x' }
  log.begin('42')
  expect(log.roomQuality(measured, state, '42', 3, '10.20.0.7', false)).toMatchObject({
    epoch: 3,
    core_attempt_id: 'core-1',
    local_peer_id: null,
    rung_name: null,
    anchor_path: 'p2p',
    anchor: { rtt_ms: 5, p95_ms: null },
    probe_context: { responder: 1 },
  })
  expect(log.roomQuality(measured, state, '43', 3, '', false)).toBeNull()
})

test('the relay record keeps what is well formed, and compares only within one run of the relay', () => {
  const raw = {
    running: true,
    instance_id: 'a',
    captured: 5,
    in: -1,
    sources: ['10.0.0.1', 'x'],
    dropped: { full: 2, 'a b': 1 },
  }
  const before = sanitizeBroadcastRelay(raw)!
  expect(before).toEqual({
    running: true,
    backend: 'bpf_relay',
    instance_id: 'a',
    captured: 5,
    sources: ['10.0.0.1'],
    dropped: { full: 2 },
  })
  const delta = (change: object) => broadcastRelayDelta(before, { ...before, ...change })
  expect(delta({ captured: 9, dropped: { full: 2, late: 1 } })).toEqual({
    reset: false,
    delta: { captured: 4, dropped: { full: 0, late: 1 } },
  })
  for (const change of [{ captured: 4 }, { dropped: { full: 1 } }, { instance_id: 'b' }])
    expect(delta(change)).toEqual({ reset: true, delta: null })
})

const misses = (count: number) => Array<null>(count).fill(null)
test.each([
  ['a calm peer at the third sample', 2, [40, 42, 41], [null, null, 41]],
  ['a slow one after 20 s', 8, [400, 400, 400, 400], [null, null, null, 400]],
  ['a restless one after a minute', 20, [40, 90, 40, 90], [null, null, null, 90]],
  [
    'not anew for four misses, but for five',
    2,
    [40, 40, 40, ...misses(5)],
    [null, null, 40, 40, 40, 40, 40, null],
  ],
])('latencies settle: %s', (_case, every, latencies, shown) => {
  const settler = new PeerLatencySettler()
  const seen = latencies.map(
    (latencyMs, index) => settler.apply([{ ...teammate, latencyMs }], index * every * 1000)[0]?.latencyMs,
  )
  expect(seen).toEqual(shown)
})
