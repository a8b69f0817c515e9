/*
 * Chooses the UDP ports of games that are to be watched, and tells how completely a choice covers
 * them. Both functions read the rows through `gameRows` and `rowPorts`, so they share the same
 * limits and port checks. `gameUdpCoverage` doesn't select by itself: it judges the list it is
 * given.
 */
import { isRecord } from '../../../ipc/read'
import type { Fields } from '../../shapes'
import { MOST_GAMES } from '../games/process-list'

const MOST_PORTS = 1024
const MOST_LISTED_ENDPOINTS = 16

type Reason =
  | 'snapshot_unavailable'
  | 'process_unavailable_or_changed'
  | 'udp_query_unknown_or_failed'
  | 'legacy_endpoint_subset'
  | 'port_snapshot_truncated'
  | 'selection_limit'

interface GameUdpCoverage {
  status: 'complete' | 'partial' | 'no_endpoints'
  selected_port_count: number
  reasons: Reason[]
}

export const isPort = (port: unknown): port is number =>
  Number.isInteger(port) && Number(port) >= 1 && Number(port) <= 65_535

/** Returns the first games of a snapshot. Checks their form, because the snapshot comes from another program. */
export const gameRows = (snapshot: Fields): Fields[] =>
  Array.isArray(snapshot.games) ? snapshot.games.slice(0, MOST_GAMES).filter(isRecord) : []

function rowPorts(row: Fields): number[] {
  const { udp_observation_ports: observed, udp } = row
  // `udp_observation_ports` takes precedence even when empty; `udp` is read if that list is
  // missing. An entry that isn't a record becomes `false`, which `isPort` drops.
  const ports: unknown[] = Array.isArray(observed)
    ? observed.slice(0, MOST_PORTS)
    : Array.isArray(udp)
      ? udp.slice(0, MOST_LISTED_ENDPOINTS).map((endpoint) => isRecord(endpoint) && endpoint.port)
      : []
  return ports.filter(isPort)
}

/** Returns the UDP ports that the helper shall watch, in ascending order. */
export function selectGameUdpPorts(snapshot: Fields): number[] {
  // A row without `udp_status` still supplies its ports, but `rowReasons` marks it as unknown, so
  // the coverage stays partial.
  const ports = gameRows(snapshot)
    .filter((row) => row.status === 'present' && row.udp_status !== 'unavailable')
    .flatMap(rowPorts)
  // Duplicates go first, so that a shared port takes one place. The cut comes after sorting and
  // thus drops the highest ports. Without the comparison, 27015 would be sorted before 5000 as
  // text.
  return [...new Set(ports)].toSorted((a, b) => a - b).slice(0, MOST_PORTS)
}

function rowReasons(row: Fields, selected: Set<number>): Reason[] {
  // The ports of such a row are never selected, so further reasons would say nothing new.
  if (row.status !== 'present') return ['process_unavailable_or_changed']
  const reasons: Reason[] = []
  if (row.udp_status !== 'present') reasons.push('udp_query_unknown_or_failed')
  const { udp_observation_ports: observed, udp_port_count: count } = row
  if (!Array.isArray(observed)) return [...reasons, 'legacy_endpoint_subset']
  // A game with 1500 ports of which 1024 are listed is truncated, and so is one whose count is
  // missing.
  if (row.udp_ports_truncated || count !== observed.length) reasons.push('port_snapshot_truncated')
  if (rowPorts(row).some((port) => !selected.has(port))) reasons.push('selection_limit')
  return reasons
}

/** Returns whether `selected` has all UDP ports on which the games listen, and the reasons if it hasn't. */
export function gameUdpCoverage(snapshot: Fields, selected: number[]): GameUdpCoverage {
  const rows = gameRows(snapshot)
  const isUsable = rows.length > 0 && (snapshot.status === 'present' || snapshot.status === 'partial')
  const ports = new Set(selected)
  // The set names a reason once, even if several games have it.
  const reasons = new Set<Reason>([
    ...(isUsable ? [] : (['snapshot_unavailable'] as const)),
    ...rows.flatMap((row) => rowReasons(row, ports)),
  ])
  // Without ports and without reasons, the games were read successfully but had no UDP ports.
  const whole = selected.length > 0 ? 'complete' : 'no_endpoints'
  return {
    status: reasons.size > 0 ? 'partial' : whole,
    selected_port_count: selected.length,
    reasons: [...reasons],
  }
}
