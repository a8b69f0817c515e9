/*
 * Builds a short summary from the network history, the stored incidents and the helper's state,
 * preferring what the history says and falling back to the last incident.
 */
import { isRecord, isText } from '../../ipc/read'
import type { NetworkHistory, PersistentHistory } from '../context'
import type { Fields } from '../shapes'

/**
 * Limits how many helper warnings are copied; the first ones in the list are kept.
 */
const MOST_WARNINGS = 8

/** Summarises the situation in which the user wrote the report, so that support needn't search the history. */
export function manualUploadContext(
  history: NetworkHistory,
  { incidents }: Partial<PersistentHistory>,
  helper: Fields,
): Fields {
  // Undefined both when the list is missing and when it is empty, so the fallbacks below end in
  // null.
  const incident = incidents?.at(-1)
  // The last event with a non-empty error class, even if later events have none.
  const failure = history.events.findLast(({ error_class }) => isText(error_class) && error_class !== '')
  return {
    last_error_class: failure?.error_class ?? incident?.error_class ?? null,
    active_room: history.game_process_watch?.room_id ?? incident?.room_id ?? null,
    active_step: history.active_step ?? history.scope,
    recent_incident: incident
      ? {
          id: incident.id,
          error_class: incident.error_class,
          status: incident.status,
          failure_count: incident.failure_count,
          room_id: incident.room_id,
        }
      : null,
    recent_sample_n: history.samples.length,
    helper_health: {
      status: helper.status,
      connected: isRecord(helper.host) ? helper.host.connected : undefined,
      warnings: Array.isArray(helper.warnings) ? helper.warnings.slice(0, MOST_WARNINGS) : [],
    },
  }
}
