/*
 * Condenses the network history, the incident list and the helper's state into one small record.
 * The history comes first, and the latest incident fills in the error class and room that it
 * lacks.
 */
import { isRecord, isText } from '../../ipc/read'
import type { Fields, NetworkHistory } from '../context'

const MOST_WARNINGS = 8

/**
 * Anything but an array counts as empty, and elements that aren't records are dropped: `[{ id: 1
 * }, null]` still yields the first as the latest incident.
 */
const records = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isRecord) : [])
const textOrNull = (value: unknown): string | null => (isText(value) ? value : null)

/** Where things stood when the user wrote the report, so that support needn't search the history for it. */
export function manualUploadContext(history: NetworkHistory, incidents: unknown, helper: Fields): Fields {
  const incident = records(incidents).at(-1)
  // Searches from the end and skips events whose error class is empty or not text.
  const failure = history.events.findLast(({ error_class }) => isText(error_class) && error_class !== '')
  // Gives null both without an incident and for a field it lacks.
  const field = (name: string) => incident?.[name] ?? null
  return {
    last_error_class: failure?.error_class ?? textOrNull(incident?.error_class),
    active_room: history.game_process_watch?.room_id ?? textOrNull(incident?.room_id),
    active_step: history.active_step ?? history.scope,
    recent_incident: incident
      ? {
          id: field('id'),
          error_class: field('error_class'),
          status: field('status'),
          failure_count: field('failure_count'),
          room_id: field('room_id'),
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
