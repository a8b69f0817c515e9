import { isRecord, isText } from '../../../ipc/read'
import type { Fields } from '../../context'
import { redactObject } from '../../redact'

const BUDGET = 229_376
const MAX_DEPTH = 12
const MAX_TEXT = 256
const MAX_LIST = 400
const MAX_MEMBERS = 128
const MAX_CUTS = 32
/** Of a list that is cut, these and the newest half stay: how it began, and how it ended. */
const FIRST_ELEMENTS = 3

const HISTORY_MEMBERS = [
  'schema_version',
  'session_id',
  'scope',
  'captured_at',
  'retention_ms',
  'sample_min_interval_ms',
  'dropped',
  'active_step',
  'events',
  'samples',
  'runtime',
  'lan_observations',
  'lan_observation_schedule',
  'game_process_watch',
]
/** In this order: samples are the last to go. */
const SHORTENED = ['runtime', 'lan_observations', 'events', 'samples']

/** Free text, places on the disk and secrets. */
const PRIVATE_KEY =
  /^(text|message|description|comment|error|argv|env|environment|content|payload|raw|file|path|command|command_line|password|cookie|authorization|.*(_path|token|secret))$/is
const isLinkPath = (key: string, value: unknown) =>
  key.toLowerCase() === 'path' && (value === 'p2p' || value === 'relay' || value === 'unknown')

/** Undefined is left out by whoever holds the value. */
function clean(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return undefined
  if (isText(value)) return value.length <= MAX_TEXT && !/[\r\n]/.test(value) ? value : undefined
  if (Array.isArray(value))
    return value
      .slice(-MAX_LIST)
      .map((item) => clean(item, depth + 1))
      .filter((item) => item !== undefined)
  if (isRecord(value)) {
    const members = Object.entries(value)
      .filter(([key, item]) => !PRIVATE_KEY.test(key) || isLinkPath(key, item))
      .slice(0, MAX_MEMBERS)
      .map(([key, item]) => [key, clean(item, depth + 1)] as const)
    return Object.fromEntries(members.filter(([, item]) => item !== undefined))
  }
  return value === null || typeof value === 'boolean' || Number.isFinite(value) ? value : undefined
}

const sizeOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

/** Takes the oldest entries out of the four long lists, all but each list's first. */
function shortenHistory(history: Fields, dropped: Record<string, number>) {
  let size = sizeOf(history)
  for (const name of SHORTENED) {
    const list = history[name]
    if (!Array.isArray(list)) continue
    let count = 0
    // Each element brings a comma.
    while (size > BUDGET && list.length - count > 2) size -= sizeOf(list[++count]) + 1
    if (count === 0) continue
    list.splice(1, count)
    dropped[name] = count
  }
}

type PlacedList = [path: string, list: unknown[]]

const listsIn = (value: unknown, path: string): PlacedList[] =>
  Array.isArray(value) || isRecord(value)
    ? [
        ...(Array.isArray(value) ? [[path, value] satisfies PlacedList] : []),
        ...Object.entries(value).flatMap(([key, item]) => listsIn(item, `${path}.${key}`)),
      ]
    : []

/** Halves the largest list, wherever it is. */
function cutLargestList(history: Fields, dropped: Record<string, number>) {
  const [largest] = listsIn(history, 'history')
    .filter(([, list]) => list.length > FIRST_ELEMENTS)
    .map(([path, list]) => ({ path, list, size: sizeOf(list) }))
    .toSorted((a, b) => b.size - a.size)
  if (!largest) return
  const { path, list } = largest
  const count = Math.max(Math.floor((list.length - FIRST_ELEMENTS) / 2), 1)
  list.splice(1, count)
  dropped[path] = (dropped[path] ?? 0) + count
}

/**
 * What of a network history may lie on the disk and travel without anybody having asked for it: numbers, states and
 * short names, within a budget.
 */
export function feedbackProjection(history: object, secrets: readonly string[]): Fields {
  const known = new Map(Object.entries(history))
  const members = HISTORY_MEMBERS.filter((name) => known.has(name)).map((name) => [name, known.get(name)])
  const projected = clean(redactObject(Object.fromEntries(members), secrets)) as Fields
  const dropped: Record<string, number> = {}
  shortenHistory(projected, dropped)
  for (let cuts = 0; cuts < MAX_CUTS && sizeOf(projected) > BUDGET; cuts++) cutLargestList(projected, dropped)
  if (sizeOf(projected) > BUDGET) return { status: 'unavailable', reason: 'metadata_budget_exceeded' }
  return { ...projected, feedback_projection: { scope: 'bounded_redacted_metadata', dropped } }
}

/** The same for what is known of one event; empty when it is too much. */
export function signalProjection(data: Fields, secrets: readonly string[]): Fields {
  const { events } = feedbackProjection({ events: [data] }, secrets)
  return Array.isArray(events) && isRecord(events[0]) ? events[0] : {}
}
