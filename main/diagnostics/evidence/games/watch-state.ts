/*
 * Holds the outcome of the latest process scan and turns it into a record for reports. The state
 * lives in the closure of `createWatchState`: `record` replaces the scan and updates the last
 * success and the failure count, `read` combines them with the caller's live values, and `reset`
 * clears them all. `queryFailure` prepares the error fields that a failed scan may carry.
 */
import { isText } from '../../../ipc/read'
import type { Clock } from '../../../system/clock'
import { errorCodeOf } from '../../../system/error-code'
import type { RunError } from '../../../system/process-runner'
import type { RoomRecord } from '../../shapes'

/** The result of the last scan of the machine's processes. */
interface Scan {
  status: 'present' | 'not_collected' | 'unavailable'
  reason:
    | 'catalog_processes_matched'
    | 'no_catalog_process_matches'
    | 'no_catalog_process_targets'
    | 'process_query_failed'
    | 'watch_failed'
  configured_target_count?: number
  matched_process_count?: number
  elapsed_ms?: number
  error_code?: string | number
  query_terminated?: true
  termination_signal?: string
}

type NoScan =
  | { status: 'not_observed'; reason: 'awaiting_room_scan' }
  | { status: 'inactive'; reason: 'outside_room' }

export type GameWatchState = RoomRecord &
  (Scan | NoScan) & {
    schema_version: 1
    observed_at?: string
    captured_at: string
    query_in_flight: boolean
    last_success_at: string | null
    last_success_age_ms: number | null
    stale_after_ms: number
    stale: boolean
    selected_process_count: number
    consecutive_failures: number
    scope: 'catalog_process_poll_not_game_presence_or_lobby_state'
  }

export function queryFailure(error: unknown): Partial<Scan> {
  const { killed, signal } = error as Partial<RunError>
  const code = errorCodeOf(error)
  // A text code may have at most 32 characters, and a number must fit in 32 unsigned bits. Code 0
  // is still reported, because the spread below tests this flag and not the code.
  const isReportable = isText(code)
    ? code.length <= 32
    : code !== undefined && code >= 0 && code <= 0xffff_ffff
  return {
    ...(isReportable && { error_code: code }),
    ...(killed && { query_terminated: true }),
    ...(signal && /^SIG[A-Z0-9]{1,12}$/.test(signal) && { termination_signal: signal }),
  }
}

/** Keeps how the scans went, for reports. `reset` is called for each new room. */
export function createWatchState(clock: Clock, staleAfterMs: number) {
  const isoNow = () => new Date(clock.wall()).toISOString()
  let scan: (Scan & { observed_at: string }) | null = null
  let success: { at: string; ms: number } | null = null
  let failures = 0

  return {
    reset() {
      scan = success = null
      failures = 0
    },

    record(result: Scan) {
      scan = { ...result, observed_at: isoNow() }
      // A scan with `not_collected` neither adds a failure nor ends a run of them, and the last
      // success stays as it was.
      if (result.status === 'unavailable') failures += 1
      if (result.status !== 'present') return
      failures = 0
      success = { at: isoNow(), ms: clock.now() }
    },

    read(roomId: string | null, isScanning: boolean, selected: number): GameWatchState {
      const none: NoScan = roomId
        ? { status: 'not_observed', reason: 'awaiting_room_scan' }
        : { status: 'inactive', reason: 'outside_room' }
      // Both ends of the age come from `clock.now()`, not from the wall time in the ISO fields.
      // With a limit of 15000, an age of 15000 is still fresh and 15001 is stale; without a
      // success the age is null, which counts as stale.
      const age = success && Math.round(clock.now() - success.ms)
      return {
        schema_version: 1,
        room_id: roomId,
        ...(scan ?? none),
        captured_at: isoNow(),
        query_in_flight: isScanning,
        last_success_at: success && success.at,
        last_success_age_ms: age,
        stale_after_ms: staleAfterMs,
        stale: age === null || age > staleAfterMs,
        selected_process_count: selected,
        consecutive_failures: failures,
        scope: 'catalog_process_poll_not_game_presence_or_lobby_state',
      }
    },
  }
}
