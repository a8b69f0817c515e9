/*
 * Relates the packet flows that the helper's relay captured to the games that had their source
 * ports open. For the phases before and after, `correlateCaptureFlows` pairs the relay's history
 * with the socket snapshot of the same phase, drops implausible flows with `isFlow`, and records
 * those for which at least one game qualifies. The input is untyped, so wrong shapes become empty
 * records and unreadable times become NaN.
 */
import { isIPv4 } from 'node:net'
import { isRecord, isText } from '../../../ipc/read'
import type { Fields } from '../../shapes'
import { isPid } from '../games/process-list'
import { gameRows, isPort, selectGameUdpPorts } from './game-ports'
import { isProgramName } from './game-sockets'

const PHASES = ['before', 'after'] as const
const MAX_DISTANCE_MS = 10_000
const MOST_RECORDS = 32
const MOST_ID = 96
const OUTCOMES = [
  'loopback_source_not_covered',
  'source_not_covered',
  'unsupported_destination',
  'policy',
  'duplicate',
  'rate_limited',
  'write_failed',
  'forwarded',
]

const recordOf = (value: unknown): Fields => (isRecord(value) ? value : {})
/**
 * Comparisons with NaN are false, so a missing or unreadable time fails the checks below without a
 * case of its own.
 */
const timeOf = (value: unknown): number => (isText(value) ? Date.parse(value) : NaN)
/**
 * A field that is missing or not accepted leaves no key in the result, instead of an undefined
 * value.
 */
const pick = (record: Fields, names: string[], accepts: (value: unknown) => boolean): Fields =>
  Object.fromEntries(names.filter((name) => accepts(record[name])).map((name) => [name, record[name]]))

/** Returns the games of a snapshot whose sockets are known, each with its UDP ports. */
const gamesWithPorts = (snapshot: Fields) =>
  gameRows(snapshot)
    .filter((row) => row.udp_status === 'present' && isPid(row.pid) && isProgramName(row.name))
    .map((row) => ({ row, ports: new Set(selectGameUdpPorts({ games: [row] })) }))

function isFlow(flow: Fields, captureStart: number, socketsAt: number): boolean {
  // The distance is measured from the last packet, in either direction. If that came at 12:00:20,
  // sockets listed at 12:00:28 are near enough, but those listed at 12:00:31 are not. The first
  // packet may be older, as long as it isn't before the start of the capture.
  const [first, last] = [timeOf(flow.first_at), timeOf(flow.last_at)]
  return (
    isPort(flow.source_port) &&
    isPort(flow.destination_port) &&
    isIPv4(String(flow.source_ip)) &&
    isIPv4(String(flow.destination_ip)) &&
    // Flows with this id are probes of the helper itself, which no game has sent.
    !flow.probe_id &&
    first >= captureStart &&
    last >= first &&
    Math.abs(last - socketsAt) <= MAX_DISTANCE_MS
  )
}

/**
 * Finds the games that may have sent the packets which the helper's broadcast relay captured, by their source port at
 * about that time. This is no proof: another program may have used the port in between.
 */
export function correlateCaptureFlows(before: Fields, after: Fields, helper: Fields) {
  const histories: Fields[] = []
  const records: Fields[] = []
  let isTruncated = false
  let hasSockets = false

  for (const phase of PHASES) {
    const relay = recordOf(helper[`broadcast_${phase}`])
    // Fields in `capture_flows` replace those of the same name in the relay's own record, so
    // either place may supply them.
    const capture: Fields = { ...relay, ...recordOf(relay.capture_flows) }
    if (!Array.isArray(capture.records)) continue
    const id = isText(capture.instance_id) ? capture.instance_id.slice(0, MOST_ID) : undefined
    histories.push({
      capture_phase: phase,
      ...(id && { instance_id: id }),
      ...pick(capture, ['evicted', 'retention_ms'], Number.isSafeInteger),
    })
    // Counted before unsuitable flows are dropped, so `truncated` can be true even when few or no
    // records are returned.
    isTruncated ||= capture.records.length > MOST_RECORDS

    const snapshot = phase === 'before' ? before : after
    const games = gamesWithPorts(snapshot)
    hasSockets ||= games.some(({ ports }) => ports.size > 0)
    const [socketsAt, captureStart] = [timeOf(snapshot.udp_captured_at), timeOf(capture.started_at)]
    // The history above is kept although this phase can't be matched, so the final status doesn't
    // claim that the helper had none.
    if (!id || Number.isNaN(socketsAt) || Number.isNaN(captureStart)) continue

    for (const flow of capture.records.slice(0, MOST_RECORDS).map(recordOf)) {
      if (!isFlow(flow, captureStart, socketsAt)) continue
      // A game that started after the first packet can't have sent it. Several games may hold the
      // same port, so all that qualify are listed.
      const candidates = games.filter(
        ({ row, ports }) =>
          ports.has(Number(flow.source_port)) && timeOf(row.process_started_at) <= timeOf(flow.first_at),
      )
      if (candidates.length === 0) continue
      // `capture_minus_socket_ms` has a sign: -3000 means that the last packet came three seconds
      // before the sockets were listed.
      records.push({
        capture_phase: phase,
        instance_id: id,
        first_at: flow.first_at,
        last_at: flow.last_at,
        socket_snapshot_at: snapshot.udp_captured_at,
        capture_minus_socket_ms: timeOf(flow.last_at) - socketsAt,
        source_ip: flow.source_ip,
        destination_ip: flow.destination_ip,
        source_port: flow.source_port,
        destination_port: flow.destination_port,
        ...pick(flow, ['interface_index'], Number.isInteger),
        ...pick(flow, ['loopback'], (value) => typeof value === 'boolean'),
        outcomes: pick(
          recordOf(flow.outcomes),
          OUTCOMES,
          (count) => Number.isSafeInteger(count) && Number(count) >= 0,
        ),
        game_candidates: candidates.map(({ row }) =>
          pick(row, ['pid', 'name', 'process_started_at'], Boolean),
        ),
      })
    }
  }

  // Without records, the status names the earliest gap: no history from the helper, then no known
  // game ports, and finally no match between the two.
  const withoutMatch = hasSockets ? 'no_recent_port_matches' : 'socket_snapshot_unavailable'
  const withoutRecords = histories.length > 0 ? withoutMatch : 'unavailable_or_old_helper'
  // Each phase can add 32 records, so there may be 64. The cut keeps the first ones, which drops
  // flows of the `after` phase first.
  return {
    status: records.length > 0 ? 'present' : withoutRecords,
    attribution: 'source_port_and_time_candidate_not_process_proof',
    scope: 'existing_relay_history_near_game_udp_snapshot',
    max_socket_distance_ms: MAX_DISTANCE_MS,
    record_limit: MOST_RECORDS,
    truncated: isTruncated || records.length > MOST_RECORDS,
    capture_histories: histories,
    records: records.slice(0, MOST_RECORDS),
    interpretation:
      'overlapping_capture_phases_are_not_additive_and_negative_passive_window_does_not_erase_prior_candidates',
  }
}
