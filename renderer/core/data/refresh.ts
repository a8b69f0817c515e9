import type { UseQueryEntry } from '@pinia/colada'
import { accountEpoch } from './account-epoch'
import { queryCache } from './cache'
import { isEnabled, isOneShot, refreshOneEntry } from './refresh-entry'
import { accountKey, type ResourceName, type ResourceParam } from './resource-names'

export interface LobbyChange {
  game?: string
  /** Null means rooms without a club. Undefined means that every room list is concerned. */
  clubId?: number | null
}

/** Returns the cached entries of a resource whose parameters begin with `params`. */
export const entriesOf = (name: ResourceName, params?: readonly ResourceParam[]): UseQueryEntry[] =>
  queryCache().getEntries({ key: accountKey(name, params) })

async function refreshEntries(entries: readonly UseQueryEntry[], onlyStale = false): Promise<void> {
  const refreshes = entries.map((entry) => {
    // Never refreshed, because an invite code always belongs to the same room.
    if (entry.key[2] === 'invite-room-code') return
    // An answer with a time in the future is stale too: the system clock was set back after the fetch.
    const isStale = entry.stale || entry.when > Date.now()
    if (onlyStale && !(entry.active && isStale)) return
    if (isEnabled(entry) && (entry.active || (!onlyStale && isOneShot(entry)))) return refreshOneEntry(entry)
    if (!entry.pending) entry.when = 0
  })
  await Promise.allSettled(refreshes)
}

/**
 * Refreshes the named resources that are on screen and marks the others stale. Null means all, feature flags included.
 * For automatic refreshes, such as after a push: they share a fetch that is already running. Never rejects.
 */
export async function refreshResources(names: readonly string[] | null, onlyStale = false): Promise<void> {
  const cache = queryCache()
  const flags =
    !names || names.includes('features') ? cache.invalidateQueries({ key: ['features'], active: true }) : null
  const entries = names
    ? names.flatMap((name) => entriesOf(name as ResourceName))
    : cache.getEntries({ key: ['account', accountEpoch.value] })
  await Promise.allSettled([flags, refreshEntries(entries, onlyStale)])
}

/**
 * Loads the named resources that are on screen again because the user asks for it. A running fetch may hang on a dead
 * connection, so it is aborted and the server is asked again immediately. Never rejects.
 */
export async function refetchResources(names: readonly ResourceName[]): Promise<void> {
  const cache = queryCache()
  await Promise.allSettled(names.map((name) => cache.invalidateQueries({ key: accountKey(name) })))
}

export const refreshRoomDetail = (roomId: number): Promise<void> =>
  refreshEntries(entriesOf('room-detail').filter(({ key }) => key[3] === roomId))

/** Refreshes the room data that invitations to these rooms show. */
export const refreshInviteRooms = (roomIds: readonly number[]): Promise<void> =>
  refreshEntries(entriesOf('invite-room').filter(({ key }) => roomIds.includes(key[3] as number)))

/** Refreshes the cached details of the club's rooms. */
export async function refreshClubRoomDetails(clubId: number): Promise<void> {
  const ofClub = (entry: UseQueryEntry) =>
    isOneShot(entry) && (entry.state.value.data as { club_id?: unknown } | undefined)?.club_id === clubId
  await refreshEntries(entriesOf('room-detail').filter(ofClub))
}

/** Refreshes the room lists that `changes` concern, except resources in `refreshed`: these are already fresh. */
export async function refreshLobbyRooms(
  changes: readonly LobbyChange[],
  refreshed: readonly string[],
): Promise<void> {
  const rooms = entriesOf('rooms').filter(({ key }) =>
    changes.some(({ game, clubId }) => clubId == null && (!game || key[3] === 'all' || key[3] === game)),
  )
  const clubRooms = entriesOf('club-rooms').filter(({ key }) =>
    changes.some(({ clubId }) => clubId === undefined || clubId === key[3]),
  )
  await refreshEntries([
    ...(refreshed.includes('rooms') ? [] : rooms),
    ...(refreshed.includes('club-rooms') ? [] : clubRooms),
  ])
}
