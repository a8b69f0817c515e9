import { isId } from '@vostrala/api/id'
import { computed, shallowReactive } from 'vue'
import { readStored, writeStored } from '../../core/stored'
import { wholeWithin } from './whole-within'

/** Volumes in percent, by the member's user id. Members with the default volume have no entry. */
type Volumes = Readonly<Record<string, number>>

const DEFAULT = 100
const MAX = 200

const keyOf = (userId: number) => `vostrala.voice.participantVolumes.${userId}`

function load(userId: number): Volumes {
  let stored: unknown
  try {
    stored = JSON.parse(readStored(keyOf(userId)) ?? '{}')
  } catch {
    return {}
  }
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return {}
  return Object.fromEntries(
    Object.entries(stored)
      .filter(([id, volume]) => isId(Number(id)) && String(Number(id)) === id && Number.isFinite(volume))
      .map(([id, volume]) => [id, wholeWithin(volume, 0, MAX)])
      .filter(([, volume]) => volume !== DEFAULT),
  )
}

/** How loud the signed-in user hears each other member. */
export function useParticipantVolumes(currentUserId: () => number | null | undefined) {
  const tables = shallowReactive(new Map<number, Volumes>())

  const volumes = computed((): Volumes => {
    const userId = currentUserId()
    if (!isId(userId)) return {}
    if (!tables.has(userId)) tables.set(userId, load(userId))
    return tables.get(userId)!
  })

  const participantVolume = (memberId: number): number => volumes.value[memberId] ?? DEFAULT

  function setParticipantVolume(memberId: number, volume: number): void {
    const userId = currentUserId()
    if (!isId(userId) || !isId(memberId) || memberId === userId || !Number.isFinite(volume)) return
    const table: Record<string, number> = { ...volumes.value, [memberId]: wholeWithin(volume, 0, MAX) }
    if (table[memberId] === DEFAULT) delete table[memberId]
    writeStored(keyOf(userId), JSON.stringify(table))
    tables.set(userId, table)
  }

  return { volumes, participantVolume, setParticipantVolume }
}
