import { isId } from '@vostrala/api/id'
import type { MedalSlot, PeopleEntry } from '@vostrala/api/records/people'
import { defineStore } from 'pinia'
import { shallowReactive } from 'vue'
import { onAccountReset, storeContainer } from '../data'
import type { PersonSeen, SlotSeen } from './harvest'

const MAX_PEOPLE = 5000
const MAX_SAVED = 500

let pins = new Map<number, number>()

/** Protects a user who is on the screen from `evict`. Returns a function that ends this. */
export function pinPerson(id: number): () => void {
  // Keeps the present map, because a reset replaces `pins`: an old pin must not lower the new counts.
  const counts = pins
  counts.set(id, (counts.get(id) ?? 0) + 1)
  return () => {
    const left = (counts.get(id) ?? 0) - 1
    if (left > 0) counts.set(id, left)
    else counts.delete(id)
  }
}
export const pinnedPeople = (): number[] => [...pins.keys()]

const blank = (id: number): PeopleEntry => ({
  id,
  nickname: '',
  avatar_url: '',
  medals: {},
  seen_at: 0,
  checked_at: 0,
})

/** Lists contain only the name of a host's title. Its look, and the honours beside it, are kept from fuller replies. */
function fillSlot({ medal, honor }: SlotSeen, known?: MedalSlot): MedalSlot {
  const isBare = medal && !medal.icon_url && !medal.color && medal.name === known?.medal?.name
  return { medal: isBare ? known!.medal : medal, honor: honor ?? known?.honor ?? [] }
}

const useStore = defineStore('people', () => {
  // Entries are replaced, never changed, so only the map itself needs to be reactive.
  const people = shallowReactive(new Map<number, PeopleEntry>())

  function evict() {
    if (people.size <= MAX_PEOPLE) return
    for (const id of people.keys()) {
      if (people.size <= MAX_PEOPLE) return
      if (!pins.has(id)) people.delete(id)
    }
  }

  function merge(seen: PersonSeen, time: number) {
    let entry = people.get(seen.id) ?? blank(seen.id)
    const now = Date.now()
    // A `seen_at` in the future comes from a clock that was ahead. Uncorrected, it would make newer data seem older.
    if (entry.seen_at > now) people.set(seen.id, (entry = { ...entry, seen_at: now }))
    if (entry.seen_at > time) return
    const medals = seen.medalsComplete ? {} : { ...entry.medals }
    for (const [game, slot] of Object.entries(seen.medals ?? {})) medals[game] = fillSlot(slot, medals[game])
    people.set(seen.id, {
      ...entry,
      nickname: seen.nickname || entry.nickname,
      avatar_url: seen.avatar_url ?? entry.avatar_url,
      medals,
      seen_at: time,
    })
  }

  /** Stores data that was seen at `time`. Older data never replaces newer data. */
  function upsertMany(list: readonly PersonSeen[], time = Date.now()) {
    for (const seen of list) merge(seen, time)
    evict()
  }

  const upsert = (person: PersonSeen, time?: number) => upsertMany([person], time)

  function markChecked(ids: readonly number[], time = Date.now()) {
    for (const id of ids) {
      const entry = people.get(id) ?? blank(id)
      people.set(id, { ...entry, checked_at: Math.max(time, Math.min(entry.checked_at, Date.now())) })
    }
    evict()
  }

  /** Adds saved entries, except where the store already has newer data. */
  function hydrate(saved: readonly PeopleEntry[]) {
    const now = Date.now()
    for (const entry of saved) {
      const seen_at = Math.min(entry.seen_at, now)
      const known = people.get(entry.id)
      if (!isId(entry.id) || (known && known.seen_at >= seen_at)) continue
      people.set(entry.id, { ...blank(entry.id), ...entry, medals: entry.medals ?? {}, seen_at })
    }
    evict()
  }

  /** Returns the most recently seen people, to be saved for the next start. */
  const snapshot = () => ({
    people: [...people.values()].sort((a, b) => b.seen_at - a.seen_at).slice(0, MAX_SAVED),
  })

  const get = (id: number) => people.get(id)
  const reset = () => people.clear()
  return { people, upsert, upsertMany, markChecked, get, hydrate, snapshot, reset }
})

/** The `people` store: names, pictures and titles of users, by their ids. */
export const usePeople = () => useStore(storeContainer)

onAccountReset(() => {
  pins = new Map()
  usePeople().reset()
})
