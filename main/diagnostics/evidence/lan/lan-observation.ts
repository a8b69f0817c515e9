/*
 * Gathers evidence in three steps: a look at sockets and network, a question to the helper, and a
 * second look. The ports found first decide what the helper is asked, and ports that appear only
 * in the second look lead to a follow-up question. A failing helper becomes a status in the
 * evidence and doesn't end the collection, while an abort before the helper is asked makes it
 * reject. Trimming is a separate step for the caller, since the full result can be too long.
 */
import type { HelperManager } from '../../../helper'
import { isRecord, isText } from '../../../ipc/read'
import type { Fields } from '../../shapes'
import { isPid, type GameProcess } from '../games/process-list'
import { thisMachine, type Machine } from '../machine'
import { windowsNetworkSnapshot } from '../network/windows-network'
import { correlateCaptureFlows } from './capture-flows'
import { gameRows, gameUdpCoverage, selectGameUdpPorts } from './game-ports'
import { gameSocketSnapshot } from './game-sockets'

/**
 * Counted in bytes of UTF-8 JSON, not in characters.
 */
const MAX_EVIDENCE = 196_608
const FOLLOW_UP_MS = 18_000
/** Fields that are too long, personal, or not needed here. */
const LEFT_OUT = new Set(['mac', 'text', 'hints', 'argv', 'env', 'packet_capture'])
const OLD_HELPER = 'unavailable_or_old_helper'

export interface ObservationTarget {
  room_id: string
  epoch: number | null
  local_ip: string
  peer_ip: string
  games: GameProcess[]
}

type AskHelper = HelperManager['deepDiagnostics']

/**
 * Drops the unwanted keys at every depth, also in objects within arrays. For example, `{ deep: [{
 * argv: [], kept: 1 }] }` becomes `{ deep: [{ kept: 1 }] }`.
 */
function strip(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(strip)
  if (!isRecord(value)) return value
  const kept = Object.entries(value).filter(([key]) => !LEFT_OUT.has(key))
  return Object.fromEntries(kept.map(([key, inner]) => [key, strip(inner)]))
}

/** Returns a key that is the same as long as the process lives, or undefined if the snapshot lacks the data for it. */
function identity({ status, pid, name, process_started_at: startedAt }: Fields): string | undefined {
  // The start time is part of the key because Windows can give the pid of an ended process to a
  // new one.
  const isKnown = status === 'present' && isPid(pid) && isText(name) && isText(startedAt)
  return isKnown && !Number.isNaN(Date.parse(startedAt)) ? JSON.stringify([pid, name, startedAt]) : undefined
}

/**
 * Rows are compared as one string, so a change in their order or status counts as a change too,
 * not just another pid or start time.
 */
const processesOf = (snapshot: Fields) =>
  JSON.stringify(
    gameRows(snapshot).map(({ pid, name, status, process_started_at: startedAt }) => [
      pid,
      name,
      status,
      startedAt,
    ]),
  )

/**
 * Never rejects. `ask` is called inside the `try`, so an error thrown before it returns a promise
 * is turned into a status as well.
 */
async function askAboutPeer(ask: () => Promise<unknown>, signal: AbortSignal): Promise<Fields> {
  try {
    const result = strip(await ask())
    if (!isRecord(result)) return { status: OLD_HELPER }
    // The default comes first, so a `game_discovery` in the helper's answer replaces it.
    return { game_discovery: { status: 'unsupported_or_old_helper' }, ...result }
  } catch {
    return { status: signal.aborted ? 'cancelled' : OLD_HELPER }
  }
}

/** If games have opened more ports since `before`, asks the helper to listen on all their ports. Null: no new ports. */
async function observeAddedGamePorts(
  target: ObservationTarget,
  before: Fields,
  after: Fields,
  selected: number[],
  signal: AbortSignal,
  askHelper: AskHelper,
): Promise<Fields | null> {
  // Rows without an identity are left out by the empty array, so the set holds only real keys.
  const known = new Set(gameRows(before).flatMap((row) => identity(row) ?? []))
  // A row without an identity looks up the empty string, which is never in the set. Ports of a
  // restarted game are thus not taken for new ports of the earlier process.
  const same = gameRows(after).filter((row) => row.udp_status === 'present' && known.has(identity(row) ?? ''))
  const ports = selectGameUdpPorts({ games: same })
  // With 4445 selected before and 4445 and 4446 now, only 4446 is added, but the helper is given
  // both.
  const added = ports.filter((port) => !selected.includes(port))
  if (added.length === 0) return null

  const limit = AbortSignal.timeout(FOLLOW_UP_MS)
  // The caller's abort is tested first, so it wins over the time limit if both have happened.
  const ended = () => (signal.aborted ? 'cancelled' : limit.aborted ? 'timed_out' : null)
  let outcome: Fields
  try {
    // An abort that came during the second look ends up in the `catch` as `cancelled`, without the
    // helper being asked.
    signal.throwIfAborted()
    const either = AbortSignal.any([signal, limit])
    const reply = strip(await askHelper(target.peer_ip, false, either, ports, 'passive_game_only'))
    const { game_discovery: discovery, game_discovery_selection: selection } = isRecord(reply) ? reply : {}
    // An abort or timeout overrides the status in the reply, even if the helper still answered.
    // What it heard is kept either way.
    outcome = {
      status: ended() ?? (isRecord(discovery) && isText(discovery.status) ? discovery.status : OLD_HELPER),
      ...(discovery !== undefined && { game_discovery: discovery }),
      ...(selection !== undefined && { game_discovery_selection: selection }),
    }
  } catch {
    outcome = { status: ended() ?? 'unavailable' }
  }
  return {
    trigger: 'additional_udp_ports_observed_for_same_game_identity',
    udp_socket_snapshot_at: after.udp_captured_at,
    selected_game_udp_ports: ports,
    added_game_udp_ports: added,
    game_udp_coverage: gameUdpCoverage(after, ports),
    attribution: 'after_snapshot_socket_port_candidate_not_process_proof',
    passive_only: true,
    ...outcome,
  }
}

/** Examines how the games' search for players passes through the room network. Rejects only if aborted early. */
export async function collectLanObservation(
  target: ObservationTarget,
  signal: AbortSignal,
  askHelper: AskHelper,
  machine: Machine = thisMachine,
): Promise<Fields> {
  const readSockets = (): Promise<Fields> => gameSocketSnapshot(target.games, signal, machine)
  const readNetwork = () => windowsNetworkSnapshot(signal, [target.local_ip, target.peer_ip], false, machine)

  // Both queries run at once, so the two descriptions belong to nearly the same moment.
  const [initial, networkBefore] = await Promise.all([readSockets(), readNetwork()])
  signal.throwIfAborted()
  // Having no ports isn't enough for a retry: a game may simply have none open. The coverage must
  // also say that the snapshot is partial.
  const isIncomplete =
    selectGameUdpPorts(initial).length === 0 && gameUdpCoverage(initial, []).status === 'partial'
  // One retry only; its result is used even if it is incomplete again.
  const before = isIncomplete ? await readSockets() : initial
  signal.throwIfAborted()

  const ports = selectGameUdpPorts(before)
  // Without ports, the peer mode is requested only if at least one game process was identified for
  // certain.
  const isPeerEnough = ports.length === 0 && gameRows(before).some(identity)
  const mode = isPeerEnough ? 'room_peer_when_ports_unknown' : undefined
  const helper = await askAboutPeer(() => askHelper(target.peer_ip, false, signal, ports, mode), signal)

  // The follow-up starts right after the second look at the sockets, without waiting for the
  // network query that runs beside it.
  async function readSocketsAgain() {
    const after = await readSockets()
    return { after, followUp: await observeAddedGamePorts(target, before, after, ports, signal, askHelper) }
  }
  const [{ after, followUp }, networkAfter] = await Promise.all([readSocketsAgain(), readNetwork()])
  return {
    game_before: before,
    game_after: after,
    selected_game_udp_ports: ports,
    port_selection_limit: 1024,
    game_capture_flow_candidates: correlateCaptureFlows(before, after, helper),
    ...(isPeerEnough && { game_discovery_room_peer_fallback_requested: true }),
    ...(followUp && { game_discovery_followup: followUp }),
    ...(isIncomplete && {
      game_initial: initial,
      game_query_retry: { attempts: 1, reason: 'initial_udp_snapshot_incomplete' },
    }),
    game_udp_coverage_before: gameUdpCoverage(before, ports),
    game_udp_coverage_after: gameUdpCoverage(after, ports),
    game_processes_changed: processesOf(before) !== processesOf(after),
    selected_ports_changed: ports.join() !== selectGameUdpPorts(after).join(),
    network_before: networkBefore,
    network_after: networkAfter,
    helper,
    capture_requested: false,
    interpretation: 'synthetic_probes_and_passive_port_candidates_do_not_prove_lobby_discovery',
  }
}

const fits = (evidence: Fields) => Buffer.byteLength(JSON.stringify(evidence)) <= MAX_EVIDENCE

/** Reduces evidence that is too long for a report to the part that the helper has heard from the games. */
export function trimLanEvidence(evidence: Fields): Fields {
  if (fits(evidence)) return evidence
  const { helper, game_discovery_followup: followUp } = evidence
  const { game_discovery: discovery, game_discovery_selection: selection } = isRecord(helper) ? helper : {}
  const trimmed: Fields = {
    status: 'partial',
    reason: 'result_limit_exceeded',
    selected_game_udp_ports: evidence.selected_game_udp_ports,
    selected_ports_changed: evidence.selected_ports_changed,
    game_processes_changed: evidence.game_processes_changed,
    game_udp_coverage_before: evidence.game_udp_coverage_before,
    game_udp_coverage_after: evidence.game_udp_coverage_after,
    game_discovery_followup: followUp,
    helper: { game_discovery: discovery, game_discovery_selection: selection },
  }
  // A trimmed result is only worth sending if the helper heard something. Since the discovery
  // itself may be huge, the size is checked again.
  return (discovery || followUp) && fits(trimmed) ? trimmed : { status: 'result_limit_exceeded' }
}
