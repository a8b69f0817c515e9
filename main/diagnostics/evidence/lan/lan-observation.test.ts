/*
 * Runs the whole collection against a simulated Windows machine and a mocked helper, then checks
 * the evidence that comes out. The order of the socket snapshots decides the path: the first is
 * the look before the helper is asked, an incomplete one is followed by a retry, and the last is
 * the look afterwards. The size limit of the evidence is tested separately, with plain objects.
 */
import { expect, test, vi } from 'vitest'
import type { Fields } from '../../shapes'
import { collectLanObservation, trimLanEvidence } from './lan-observation'

const socketsAt = '2026-03-05T20:00:00.000Z'
const at = (seconds: number) => new Date(Date.parse(socketsAt) + seconds * 1000).toISOString()
const never = new AbortController().signal
const target = {
  room_id: '1',
  epoch: 1,
  local_ip: '10.0.0.2',
  peer_ip: '10.0.0.3',
  games: [{ pid: 7, name: 'blocks.exe' }],
}

/**
 * Builds a snapshot with one game that started a minute before the capture. `more` overrides
 * fields of the game's row, not of the snapshot.
 */
const sockets = (ports: number[], more: object = {}) => ({
  status: 'present',
  udp_captured_at: socketsAt,
  games: [
    {
      pid: 7,
      name: 'blocks.exe',
      status: 'present',
      process_started_at: at(-60),
      udp_status: 'present',
      udp_observation_ports: ports,
      udp_port_count: ports.length,
      ...more,
    },
  ],
})

/** Simulates a Windows machine. Each query for its sockets returns the next of the snapshots. */
function machine(...snapshots: object[]) {
  // The script arrives as the last argument, in base64 over UTF-16LE. Socket and network queries
  // run at the same time, so the text of the script tells them apart; a network query gets a plain
  // answer and uses up no snapshot.
  const run = async (_file: string, args: string[]) => {
    const script = Buffer.from(args.at(-1)!, 'base64').toString('utf16le')
    const value = script.includes('Get-NetUDPEndpoint') ? snapshots.shift() : { status: 'present' }
    const lines = [
      { diagnostic_record: 'snapshot', value },
      { diagnostic_record: 'phase', phase: 'complete', elapsed_ms: 1 },
    ]
    return { error: null, stdout: lines.map((line) => JSON.stringify(line)).join('\n'), stderr: '' }
  }
  return { platform: 'win32', env: {}, run } as const
}

/**
 * The defaults describe a broadcast that fits the game: it began after the process started, and
 * its source port is the one the game holds.
 */
const flow = (more: object = {}) => ({
  first_at: at(-5),
  last_at: at(2),
  source_ip: '192.168.1.5',
  destination_ip: '255.255.255.255',
  source_port: 4445,
  destination_port: 4445,
  outcomes: { forwarded: 3, policy: -1, secret: 1 },
  ...more,
})

// Only the first of the six flows may remain. Each of the others differs from it in one field: the
// port, a probe's mark, a start before the process began, a late end, or an IPv6 source. The
// expected 2000 ms is the flow's `last_at`, two seconds after the socket snapshot.
test('the relay’s packets are matched to the game that held their port', async () => {
  const helper = vi.fn(async () => ({
    status: 'complete',
    mac: 'aa:bb',
    deep: [{ argv: ['--secret'], kept: 1 }],
    broadcast_before: {
      instance_id: 'relay-1',
      started_at: at(-100),
      capture_flows: {
        evicted: 2,
        records: [
          flow(),
          flow({ source_port: 9 }),
          flow({ probe_id: 'ours' }),
          flow({ first_at: at(-70) }),
          flow({ last_at: at(11) }),
          flow({ source_ip: 'fe80::1' }),
        ],
      },
    },
  }))
  const evidence = await collectLanObservation(
    target,
    never,
    helper,
    machine(sockets([4445]), sockets([4445])),
  )
  expect(helper.mock.calls).toEqual([['10.0.0.3', false, never, [4445], undefined]])
  expect(evidence).toMatchObject({
    selected_game_udp_ports: [4445],
    game_processes_changed: false,
    selected_ports_changed: false,
    helper: { deep: [{ kept: 1 }], game_discovery: { status: 'unsupported_or_old_helper' } },
    game_capture_flow_candidates: {
      status: 'present',
      capture_histories: [{ capture_phase: 'before', instance_id: 'relay-1', evicted: 2 }],
      records: [{ capture_minus_socket_ms: 2000, outcomes: { forwarded: 3 }, game_candidates: [{ pid: 7 }] }],
    },
  })
  expect(evidence).not.toHaveProperty('game_discovery_followup')
  expect(JSON.stringify(evidence)).not.toMatch(/--secret|aa:bb/)
})

// Three snapshots are used: the failed one, the retry without ports, and the later one with port
// 4445. The retry names a known process but no port, so the helper is asked in the peer mode. That
// call fails, yet the new port still leads to a second call.
test('an incomplete first look is repeated, and ports that are opened meanwhile are listened to', async () => {
  const helper = vi
    .fn<(...args: unknown[]) => Promise<unknown>>()
    .mockRejectedValueOnce(new Error('busy'))
    .mockResolvedValueOnce({ game_discovery: { status: 'present' } })
  const failed = sockets([], { udp_status: 'unavailable' })
  const evidence = await collectLanObservation(
    target,
    never,
    helper,
    machine(failed, sockets([]), sockets([4445])),
  )
  expect(helper.mock.calls.map(([, , , ports, mode]) => [ports, mode])).toEqual([
    [[], 'room_peer_when_ports_unknown'],
    [[4445], 'passive_game_only'],
  ])
  expect(evidence).toMatchObject({
    game_initial: { games: [{ udp_status: 'unavailable' }] },
    game_query_retry: { attempts: 1 },
    game_discovery_room_peer_fallback_requested: true,
    helper: { status: 'unavailable_or_old_helper' },
    game_discovery_followup: { status: 'present', added_game_udp_ports: [4445] },
    selected_ports_changed: true,
    game_capture_flow_candidates: { status: 'unavailable_or_old_helper' },
  })
})

/**
 * With 200,000 characters, this text alone exceeds the limit of 196,608 bytes.
 */
const long = 'x'.repeat(200_000)
// `toEqual` ignores properties that are undefined, so the expected objects leave out the fields
// that trimming copies from absent evidence.
test.each<[string, Fields, Fields]>([
  ['short', { network_before: 1 }, { network_before: 1 }],
  [
    'long',
    { network_before: long, helper: { game_discovery: { status: 'present' }, logs: 1 } },
    { status: 'partial', reason: 'result_limit_exceeded', helper: { game_discovery: { status: 'present' } } },
  ],
  ['long, and nothing was heard', { network_before: long, helper: {} }, { status: 'result_limit_exceeded' }],
  ['long in itself', { helper: { game_discovery: long } }, { status: 'result_limit_exceeded' }],
])('evidence that is %s', (_case, evidence, expected) => expect(trimLanEvidence(evidence)).toEqual(expected))
