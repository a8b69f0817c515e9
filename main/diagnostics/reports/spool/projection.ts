import { isRecord, isText } from '../../../ipc/read'
import { redactObject } from '../../redact'
import type { Fields } from '../../shapes'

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
/** The most telling first: each of the others gets what room is left. */
const LONG_LISTS = ['samples', 'events', 'lan_observations', 'runtime']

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
  if (!isRecord(value))
    return value === null || typeof value === 'boolean' || Number.isFinite(value) ? value : undefined
  // A loop: there are tens of thousands of members, and lists of them take three times as long.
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
 * Takes over what there is room for: of each long list its first entry and the newest ones. The others aren't even
 * looked at, since a full history is several times too long and this process has a room to watch over.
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
      // Each element brings a comma.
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
  const dropped: Record<string, number> = {}
  const taken = takeWhatFits(Object.fromEntries(Object.entries(history)), dropped)
  const projected = redactObject(taken, secrets)
  for (let cuts = 0; cuts < MAX_CUTS && sizeOf(projected) > BUDGET; cuts++) cutLargestList(projected, dropped)
  if (sizeOf(projected) > BUDGET) return { status: 'unavailable', reason: 'metadata_budget_exceeded' }
  return { ...projected, feedback_projection: { scope: 'bounded_redacted_metadata', dropped } }
}

/** The same for what is known of one event; empty when it is too much. */
export function signalProjection(data: Fields, secrets: readonly string[]): Fields {
  const { events } = feedbackProjection({ events: [data] }, secrets)
  return Array.isArray(events) && isRecord(events[0]) ? events[0] : {}
}
