import { isRecord, isText } from '../../../ipc/read'
import { redactObject } from '../../redact'
import type { Fields } from '../../shapes'

const BUDGET = 229_376
const MAX_DEPTH = 12
const MAX_TEXT = 256
const MAX_LIST = 400
const MAX_MEMBERS = 128
const MAX_CUTS = 32
/** Lists of this length or less aren't cut. Longer ones keep their first element and the newest half. */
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
/** The most useful list comes first, because each list only gets the space that the ones before have left. */
const LONG_LISTS = ['samples', 'events', 'lan_observations', 'runtime']

/** The names of members that may contain free text, paths or secrets. */
const PRIVATE_KEY =
  /^(text|message|description|comment|error|argv|env|environment|content|payload|raw|file|path|command|command_line|password|cookie|authorization|.*(_path|token|secret))$/is
const isLinkPath = (key: string, value: unknown) =>
  key.toLowerCase() === 'path' && (value === 'p2p' || value === 'relay' || value === 'unknown')

/** Returns the value without its private and its too long parts. Undefined: the caller must leave it out. */
function clean(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return undefined
  if (isText(value)) return value.length <= MAX_TEXT && !/[\r\n]/.test(value) ? value : undefined
  if (Array.isArray(value))
    return value
      .slice(-MAX_LIST)
      .map((item) => clean(item, depth + 1))
      .filter((item) => item !== undefined)
  if (!isRecord(value))
    return value === null || typeof value === 'boolean' || Number.isFinite(value) ? value : undefined
  // A loop is used because array methods take three times as long, and there are tens of thousands of members.
  const kept: Fields = {}
  let count = 0
  for (const key of Object.keys(value)) {
    const item = value[key]
    if (PRIVATE_KEY.test(key) && !isLinkPath(key, item)) continue
    if (++count > MAX_MEMBERS) break
    const cleaned = clean(item, depth + 1)
    if (cleaned !== undefined) kept[key] = cleaned
  }
  return kept
}

const sizeOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

const firstAndLast = (list: Fields[]) => list.filter((_, index) => index === 0 || index === list.length - 1)

/**
 * Returns a history that fits the budget: of each long list, the first entry and as many of the newest as possible. The
 * others aren't even read: a full history would block this process, which also controls the room's network.
 */
function takeWhatFits(history: Fields, dropped: Record<string, number>): Fields {
  const lists = LONG_LISTS.flatMap((name) => {
    const list = history[name]
    return Array.isArray(list) ? [{ name, entries: list.filter(isRecord).slice(-MAX_LIST) }] : []
  })
  const ends = lists.map(({ name, entries }) => [name, firstAndLast(entries)])
  const short: Fields = { ...history, ...Object.fromEntries(ends) }
  const members = HISTORY_MEMBERS.filter((name) => name in short).map((name) => [name, short[name]])
  const taken = clean(Object.fromEntries(members)) as Fields

  let room = BUDGET - sizeOf(taken)
  for (const { name, entries } of lists) {
    const between = entries.slice(1, -1)
    const newest: unknown[] = []
    for (const entry of between.toReversed()) {
      const item = clean(entry, 2)
      // Each element needs one more byte for its comma.
      room -= sizeOf(item) + 1
      if (room < 0) break
      newest.push(item)
    }
    ;(taken[name] as unknown[]).splice(1, 0, ...newest.toReversed())
    if (newest.length < between.length) dropped[name] = between.length - newest.length
  }
  return taken
}

type PlacedList = [path: string, list: unknown[]]

const listsIn = (value: unknown, path: string): PlacedList[] =>
  Array.isArray(value) || isRecord(value)
    ? [
        ...(Array.isArray(value) ? [[path, value] satisfies PlacedList] : []),
        ...Object.entries(value).flatMap(([key, item]) => listsIn(item, `${path}.${key}`)),
      ]
    : []

/** Removes half of the largest list, wherever it is in the history. */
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
 * Returns the part of a network history that may be stored and sent without asking the user: numbers, states and short
 * names, up to a limited size.
 */
export function feedbackProjection(history: object, secrets: readonly string[]): Fields {
  const dropped: Record<string, number> = {}
  const taken = takeWhatFits(Object.fromEntries(Object.entries(history)), dropped)
  const projected = redactObject(taken, secrets)
  for (let cuts = 0; cuts < MAX_CUTS && sizeOf(projected) > BUDGET; cuts++) cutLargestList(projected, dropped)
  if (sizeOf(projected) > BUDGET) return { status: 'unavailable', reason: 'metadata_budget_exceeded' }
  return { ...projected, feedback_projection: { scope: 'bounded_redacted_metadata', dropped } }
}

/** Like `feedbackProjection`, for the data of one event. Returns an empty object if there is too much data. */
export function signalProjection(data: Fields, secrets: readonly string[]): Fields {
  const { events } = feedbackProjection({ events: [data] }, secrets)
  return Array.isArray(events) && isRecord(events[0]) ? events[0] : {}
}
