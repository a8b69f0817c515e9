import type { HonorMedal, MedalSlot } from '@vostrala/api/records/people'
import { onHarvest } from '../request'
import { useClubs, type ClubEntry } from './clubs-store'
import { fullTitle, harvest } from './harvest'
import { savePeopleSoon } from './people-cache'
import { usePeople } from './people-store'

/** Names and pictures of users and clubs, collected from every reply of the server. Screens look them up by id. */
export { useClubs, type ClubEntry } from './clubs-store'
export { hydratePeople } from './people-cache'
export { lookupPeople, recheckWatchedPeople, registerPeopleLookup, watchPerson } from './people-lookup'
export { usePeople } from './people-store'

/** Stores the people and clubs that a reply mentions. `time` is when the reply was requested. */
export function harvestDirectories(body: unknown, time = Date.now()): void {
  const { people, clubs } = harvest(body)
  if (clubs.length > 0) useClubs().upsertMany(clubs, time)
  if (people.length === 0) return
  usePeople().upsertMany(people, time)
  savePeopleSoon()
}
onHarvest(harvestDirectories)

export const personNickname = (id: number): string | undefined => usePeople().get(id)?.nickname || undefined

/** Returns the titles that the user wears in the game. If they are unknown, returns those known without a game. */
export function personMedals(id: number, game = ''): MedalSlot {
  const medals = usePeople().get(id)?.medals
  return medals?.[game] ?? medals?.[''] ?? { medal: null, honor: [] }
}

/** Returns the titles that the user wears in all games together, each title once. */
export function personAllMedals(id: number): MedalSlot {
  const medals = usePeople().get(id)?.medals ?? {}
  const titles = new Map<string, HonorMedal>()
  for (const game of Object.keys(medals).sort()) {
    const { medal, honor } = medals[game]!
    for (const title of medal ? [medal, ...honor] : honor) if (title.name) titles.set(title.name, title)
  }
  const [main, ...honor] = titles.values()
  return { medal: main ? fullTitle(main) : null, honor }
}

export const clubEntry = (id: number): ClubEntry | undefined => useClubs().get(id)
export const clubName = (id: number): string => clubEntry(id)?.name || '俱乐部'
