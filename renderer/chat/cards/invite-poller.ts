import type { RoomSummary } from '@vostrala/api/records/rooms'
import { accountKey, onAccountReset, queryCache } from '../../core/data'
import { retryAtOf } from '../../core/data/retry-rules'

const TICK_MS = 5000
const AT_ONCE = 4

const fresh = () => ({
  /** How many cards show each room. */
  watchers: new Map<number, number>(),
  /** The rooms that wait for their turn, and whether a fresh answer is replaced too. */
  queue: new Map<number, boolean>(),
  inFlight: new Set<number>(),
  tick: undefined as ReturnType<typeof setInterval> | undefined,
})
// Replaced when the account changes: requests of the old one then end in the old poller, which no card reads.
let poller = fresh()

const entryOf = (roomId: number) => queryCache().get<RoomSummary>(accountKey('invite-room', [roomId]))

function refreshInviteRooms(): void {
  const own = poller
  for (const [roomId, force] of own.queue) {
    if (own.inFlight.size >= AT_ONCE) return
    if (own.inFlight.has(roomId)) continue
    own.queue.delete(roomId)

    const entry = entryOf(roomId)
    if (!entry?.options) continue
    const { data, error } = entry.state.value
    const isFresh = data !== undefined && !error && !entry.stale
    if (data?.status === 'closed' || (isFresh && !force) || retryAtOf(error) > Date.now()) continue

    own.inFlight.add(roomId)
    void (entry.pending?.refreshCall ?? queryCache().fetch(entry))
      // The entry keeps the error for the cards, and a later tick tries again.
      .catch(() => {})
      .then(() => {
        own.inFlight.delete(roomId)
        if (own === poller) refreshInviteRooms()
      })
  }
}

function enqueue(roomIds: Iterable<number>, force: boolean): void {
  const { watchers, queue, inFlight } = poller
  for (const roomId of roomIds) {
    if (!watchers.has(roomId) || (!force && inFlight.has(roomId))) continue
    queue.set(roomId, force || (queue.get(roomId) ?? false))
  }
  refreshInviteRooms()
}

/** Keeps the room's preview current; returns what ends that. */
export function watchInviteRoom(roomId: number): () => void {
  const own = poller
  own.watchers.set(roomId, (own.watchers.get(roomId) ?? 0) + 1)
  own.tick ??= setInterval(() => enqueue(own.watchers.keys(), false), TICK_MS)
  enqueue([roomId], false)

  return () => {
    if (own !== poller) return
    const left = own.watchers.get(roomId)! - 1
    if (left > 0) return void own.watchers.set(roomId, left)
    own.watchers.delete(roomId)
    own.queue.delete(roomId)
    const entry = entryOf(roomId)
    if (entry?.pending) queryCache().cancel(entry)
    if (own.watchers.size > 0) return
    clearInterval(own.tick)
    own.tick = undefined
  }
}

/** Asks again for these rooms, or for all, as far as a card shows them. */
export function refreshAllInviteRooms(roomIds?: number[]): void {
  enqueue(roomIds ?? poller.watchers.keys(), true)
}

onAccountReset(() => {
  clearInterval(poller.tick)
  poller = fresh()
})
