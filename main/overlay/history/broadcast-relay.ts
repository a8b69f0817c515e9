import { isIPv4 } from 'node:net'

const COUNTERS = [
  'captured',
  'forwarded',
  'duplicates',
  'ignored',
  'failed',
  'rate_limited',
  'out',
  'in',
  'lan_seen',
] as const
const TALLIES = ['dropped', 'ignored_reasons'] as const
const MOST_ADDRESSES = 32
const MOST_ENTRIES = 16

type Counter = (typeof COUNTERS)[number]
type Tally = Record<string, number>

/** The status of the helper's broadcast relay, as the history keeps it. */
export interface BroadcastRelayRecord extends Partial<Record<Counter, number>> {
  running: boolean
  backend: 'windivert_supplement' | 'bpf_relay'
  instance_id?: string
  started_at?: string
  last_error?: string
  sources?: string[]
  delegated_sources?: string[]
  taps?: string[]
  dropped?: Tally
  ignored_reasons?: Tally
  routes?: Record<string, string>
}

export interface BroadcastRelayChange {
  /** True if the counters have begun anew, so that there is nothing to compare with. */
  reset: boolean
  delta: (Partial<Record<Counter, number>> & Partial<Record<(typeof TALLIES)[number], Tally>>) | null
}

const isCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0
const isText = (value: unknown) => typeof value === 'string'
const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const cut = (length: number) => (value: unknown) => (isText(value) ? value.slice(0, length) : undefined)
const count = (value: unknown) => (isCount(value) ? value : undefined)
const list = (accepts: (value: string) => boolean, length: number) => (value: unknown) =>
  Array.isArray(value)
    ? value
        .filter((item) => isText(item) && accepts(item))
        .slice(0, MOST_ADDRESSES)
        .map((item: string) => item.slice(0, length))
    : undefined
const addresses = list((item) => isIPv4(item), 15)

function entries<T>(key: (name: string) => boolean, read: (value: unknown) => T | undefined) {
  return (value: unknown) => {
    if (!isObject(value)) return undefined
    const kept = Object.entries(value)
      .map(([name, inner]) => [name, read(inner)] as const)
      .filter(([name, inner]) => key(name) && inner !== undefined)
    return Object.fromEntries(kept.slice(0, MOST_ENTRIES)) as Record<string, T>
  }
}
const tally = entries((name) => /^[a-z_]{1,40}$/i.test(name), count)

const readers: Record<string, (value: unknown) => unknown> = {
  instance_id: cut(256),
  started_at: cut(256),
  last_error: cut(256),
  ...Object.fromEntries(COUNTERS.map((name) => [name, count])),
  sources: addresses,
  delegated_sources: addresses,
  taps: list(() => true, 128),
  dropped: tally,
  ignored_reasons: tally,
  routes: entries((name) => isIPv4(name), cut(64)),
}

/** Copies from the helper's status only what a diagnostic record may contain, and cuts what is too long. */
export function sanitizeBroadcastRelay(raw: unknown): BroadcastRelayRecord | null {
  if (!isObject(raw)) return null
  const record: BroadcastRelayRecord = {
    running: raw.running === true,
    backend: raw.backend === 'windivert_supplement' ? 'windivert_supplement' : 'bpf_relay',
  }
  const known = Object.entries(readers)
    .map(([name, read]) => [name, read(raw[name])] as const)
    .filter(([, value]) => value !== undefined)
  return Object.assign(record, Object.fromEntries(known))
}

export function broadcastRelayDelta(
  previous: BroadcastRelayRecord | null,
  current: BroadcastRelayRecord,
): BroadcastRelayChange {
  const restarted: BroadcastRelayChange = { reset: true, delta: null }
  if (!previous || previous.instance_id !== current.instance_id) return restarted

  const delta: NonNullable<BroadcastRelayChange['delta']> = {}
  for (const name of COUNTERS) {
    const [before, now] = [previous[name], current[name]]
    if (before === undefined || now === undefined) continue
    if (now < before) return restarted
    delta[name] = now - before
  }
  for (const name of TALLIES) {
    const now = current[name]
    if (!now) continue
    const grown = Object.entries(now).map(
      ([key, value]) => [key, value - (previous[name]?.[key] ?? 0)] as const,
    )
    if (grown.some(([, change]) => change < 0)) return restarted
    delta[name] = Object.fromEntries(grown)
  }
  return { reset: false, delta }
}
