/*
 * Gives each simulated snapshot to `selectGameUdpPorts` and the expected ports to
 * `gameUdpCoverage`, so that every case fixes both the selection and the reasons why it is
 * incomplete.
 */
import { expect, test } from 'vitest'
import { gameUdpCoverage, selectGameUdpPorts } from './game-ports'

/**
 * The count equals the length of the list, so a game is complete unless `more`, which is spread
 * last, overrides a field.
 */
const game = (ports: number[], more: object = {}) => ({
  status: 'present',
  udp_status: 'present',
  udp_observation_ports: ports,
  udp_port_count: ports.length,
  ...more,
})
/**
 * These are ports 2000 to 3023, exactly as many as may be watched. In the last case, 9000 is
 * therefore left out.
 */
const many = Array.from({ length: 1024 }, (_, index) => 2000 + index)

test.each([
  ['two games on one port', [game([27_015, 5000]), game([5000])], [5000, 27_015], 'complete', []],
  ['no game', [], [], 'partial', ['snapshot_unavailable']],
  ['a silent game', [game([])], [], 'no_endpoints', []],
  [
    'a game that ended',
    [{ status: 'unavailable' }, game([5000])],
    [5000],
    'partial',
    ['process_unavailable_or_changed'],
  ],
  [
    'a failed query',
    [game([], { udp_status: 'unavailable' })],
    [],
    'partial',
    ['udp_query_unknown_or_failed'],
  ],
  [
    'an old list of endpoints',
    [{ status: 'present', udp_status: 'present', udp: [{ port: 5000 }, { port: 0 }, null] }],
    [5000],
    'partial',
    ['legacy_endpoint_subset'],
  ],
  [
    'more ports than are listed',
    [game(many, { udp_port_count: 1500 })],
    many,
    'partial',
    ['port_snapshot_truncated'],
  ],
  ['more ports than are watched', [game(many), game([9000])], many, 'partial', ['selection_limit']],
])('%s', (_case, games, ports, status, reasons) => {
  // The status is `present` in every case, so an empty list of games is enough to make the
  // snapshot unavailable.
  const snapshot = { status: 'present', games }
  expect(selectGameUdpPorts(snapshot)).toEqual(ports)
  expect(gameUdpCoverage(snapshot, ports)).toEqual({ status, selected_port_count: ports.length, reasons })
})
