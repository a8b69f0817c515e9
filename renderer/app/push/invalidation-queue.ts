/*
 * Gathers the changes that pushes announce and refreshes them in batches, so that a burst of
 * pushes doesn't load the same data many times. The queueing functions add to one shared `queue`
 * and start its timer. The flush takes the whole queue, empties it and then calls the refreshing
 * functions. Names and room ids are sets, so duplicates within a batch vanish.
 */
import { isId } from '@vostrala/api/id'
import type { Push } from '@vostrala/ws-protocol'
import { resyncChat } from '../../chat'
import { bridge } from '../../core/bridge'
import {
  notifyResourceChange,
  onAccountReset,
  refreshInviteRooms,
  refreshLobbyRooms,
  refreshResources,
  type ChangeDomain,
  type LobbyChange,
} from '../../core/data'
import { recheckWatchedPeople } from '../../core/directories'
import { refreshMe } from '../../core/session'
import { deliver } from './deliver'

const WINDOW_MS = 300

const emptyQueue = () => ({
  names: new Set<string>(),
  roomIds: new Set<number>(),
  lobby: [] as LobbyChange[],
  everything: false,
})
let queue = emptyQueue()
let timer: ReturnType<typeof setTimeout> | undefined

/** Starts to wait at the first change. All changes that arrive within `WINDOW_MS` are refreshed together. */
function armFlush(): void {
  // A running timer is kept, so later changes don't postpone the flush: changes at 0 and 250 ms
  // are both refreshed at 300 ms.
  timer ??= setTimeout(flushPushInvalidations, WINDOW_MS)
}

/** Marks resources as changed on the server. */
export const queueInvalidation = (...names: ChangeDomain[]): void => queueNames(names)

/** Like `queueInvalidation`, but for names that come from the server. */
export function queueNames(names: readonly string[]): void {
  if (names.length === 0) return
  for (const name of names) queue.names.add(name)
  armFlush()
}

export function queueRoomInvalidation(roomId: unknown, ...names: ChangeDomain[]): void {
  if (isId(roomId)) {
    queue.roomIds.add(roomId)
    armFlush()
  }
  queueNames(names)
}

export function queueLobbyUpdate({ game, club_id: club }: Push<'push.lobby'>): void {
  // Null is kept as a value of its own. Anything else that isn't a valid id becomes undefined, and
  // then `room-stats` is queued as well.
  const clubId = club === null || isId(club) ? club : undefined
  queue.lobby.push({ game: typeof game === 'string' && game ? game : undefined, clubId })
  armFlush()
  if (clubId === undefined) queueInvalidation('room-stats')
}

/** Makes the next flush refresh everything, because the client may have missed any change. */
export function queueFullResync(): void {
  queue.everything = true
  // The name is needed to start the timer, since an empty list wouldn't. The flush refreshes
  // everything anyway.
  queueInvalidation('account')
}

export function clearInvalidations(): void {
  clearTimeout(timer)
  // If the old timer were kept here, `armFlush` would never start another.
  timer = undefined
  queue = emptyQueue()
}

export const refreshCatalog = (): void =>
  void bridge()
    .catalog.refresh()
    .catch(() => {})

function flushPushInvalidations(): void {
  const { everything, lobby, roomIds, ...queued } = queue
  // Emptied before the refreshes, so that changes queued from now on go into a new batch. The
  // parts taken above stay intact, because the queue is replaced and not cleared.
  clearInvalidations()
  // Null stands for everything, and `concerns` is then true for any name. An empty list means that
  // only rooms or the lobby have changed.
  const names = everything ? null : [...queued.names]
  const concerns = (name: ChangeDomain) => !names || names.includes(name)

  if (!names || names.length > 0) {
    notifyResourceChange(names)
    if (concerns('medals')) recheckWatchedPeople()
    if (concerns('account')) refreshMe().catch(() => {})
    // Asks for the name itself, not `concerns`: whoever queues a full resync has already
    // resynchronised the chat.
    if (queued.names.has('club-service')) deliver(resyncChat, true)
    if (!names) refreshCatalog()
    void refreshResources(names)
  }
  // These narrower refreshes are skipped when everything is refreshed.
  if (names && lobby.length > 0) void refreshLobbyRooms(lobby, names)
  if (names && roomIds.size > 0) void refreshInviteRooms([...roomIds])
}

// Changes still waiting for one account must not cause refreshes for the next.
onAccountReset(clearInvalidations)
