import { defineStore } from 'pinia'
import { shallowReactive } from 'vue'
import { onAccountReset, storeContainer } from '../data'
import { overlay, type ClubSeen } from './harvest'

export interface ClubEntry extends Required<ClubSeen> {
  /** When the newest data for this entry was seen, in milliseconds. */
  seen_at: number
}

const useStore = defineStore('clubs', () => {
  const clubs = shallowReactive(new Map<number, ClubEntry>())

  function upsertMany(list: readonly ClubSeen[], time = Date.now()) {
    for (const seen of list) {
      const known = clubs.get(seen.id) ?? { ...seen, avatar_url: '', theme_color: '', seen_at: 0 }
      const seenAt = Math.min(known.seen_at, Date.now())
      clubs.set(
        seen.id,
        seenAt > time ? { ...known, seen_at: seenAt } : { ...overlay(known, seen), seen_at: time },
      )
    }
  }

  const get = (id: number) => clubs.get(id)
  const reset = () => clubs.clear()
  return { clubs, upsertMany, get, reset }
})

/** The `clubs` store: names and looks of the clubs that replies have mentioned. */
export const useClubs = () => useStore(storeContainer)

onAccountReset(() => useClubs().reset())
