/*
 * Changes a room's settings, links, members and host. Each change is a pair of functions: one
 * sends it, the other compares a freshly loaded room with the wanted values. If they agree, the
 * comparison supplies the answer, otherwise it gives null or passes false to `happened`.
 */
import type { PointsRange, RoomDetail } from '@vostrala/api/records/rooms'
import type { ChangeDomain } from '../data'
import { communityApi, roomApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'
import { normalizeRoomDetail } from './room-detail'
import { getRoom } from './rooms'

/**
 * Defines a change that the host makes to a room. After a lost answer, `shown` finds out from the room whether the
 * change was made, and returns what the answer would have been.
 */
export function changeRoom<Args extends unknown[], Result>(
  send: (id: number, ...args: Args) => Promise<Result>,
  shown: (room: RoomDetail, ...args: Args) => { answer: Result } | null,
  invalidates: readonly ChangeDomain[] = [],
) {
  // Loads the room again, because a copy from before the request can't show the change. `shown`
  // gets the same arguments as `send`, with the room in place of the id.
  const effect = async (id: number, ...args: Args) => shown(await getRoom(id), ...args)
  return defineMutation({ send, invalidates, effect })
}

export const lockRoom = changeRoom(
  async (id, locked: boolean): Promise<void> => {
    await roomApi.playerRoomLockRoom(id, { locked })
  },
  (room, locked) => happened(room.locked === locked),
)
export const updateRoomForceRelay = changeRoom(
  async (id, forceRelay: boolean): Promise<void> => {
    await roomApi.playerRoomSetRoomForceRelay(id, { force_relay: forceRelay })
  },
  (room, forceRelay) => happened(room.force_relay === forceRelay),
)
/**
 * The wanted text is trimmed before it is compared, so " hi " matches a room whose notice is "hi".
 * A room without a notice never matches, not even an empty text.
 */
export const setRoomNotice = changeRoom(
  // Must not be undefined: a room without a `notice` counts as one that the user hasn't joined.
  async (id, notice: string) => (await roomApi.playerRoomSetRoomNotice(id, { notice })).notice ?? '',
  ({ notice }, wanted) => (notice === wanted.trim() ? { answer: notice } : null),
)

/**
 * The nulls come first, so limits in the reply replace them and missing ones stay null. The check
 * treats missing limits in the same way: a room with `min_points` 100 and no `max_points` matches
 * 100 and null, but not 100 and 200.
 */
export const setRoomPoints = changeRoom(
  async (id, range: PointsRange): Promise<PointsRange> => ({
    min_points: null,
    max_points: null,
    ...(await roomApi.playerRoomSetRoomPoints(id, range)),
  }),
  ({ min_points = null, max_points = null }, range) =>
    min_points === range.min_points && max_points === range.max_points ? { answer: range } : null,
  ['rooms', 'club-rooms', 'invite-room', 'join-code-room'],
)

/**
 * The order of tags doesn't matter: "b", "a" and "a", "b" both become "a,b". `toSorted` works on
 * copies, so the answer keeps the order that the room has.
 */
export const setRoomTags = changeRoom(
  async (id, tags: string[]) => withLists(await communityApi.setRoomTags(id, { tags }), 'tags').tags,
  ({ tags }, wanted) => (`${tags.toSorted()}` === `${wanted.toSorted()}` ? { answer: tags } : null),
)

export const createRoomStreamLink = changeRoom(
  (id, title: string, url: string) => roomApi.playerRoomCreateRoomStreamLink(id, { title, url }),
  ({ stream_links }, title, url) => {
    // The caller doesn't know the new link's id yet, so title and address together must identify
    // it.
    const answer = stream_links.find((link) => link.title === title && link.url === url)
    return answer ? { answer } : null
  },
)
export const deleteRoomStreamLink = changeRoom(
  async (id, linkId: number): Promise<void> => {
    await roomApi.playerRoomDeleteRoomStreamLink(id, linkId)
  },
  ({ stream_links }, linkId) => happened(!stream_links.some((link) => link.id === linkId)),
)

/**
 * Absence from the member list is the proof here. The room loaded for the check then takes the
 * place of the one in the reply.
 */
export const kickRoomMember = changeRoom(
  async (id, userId: number, ban: boolean) =>
    normalizeRoomDetail(await roomApi.playerRoomKickRoomMember(id, { user_id: userId, ban })),
  (room, userId) => (room.members.some(({ user_id }) => user_id === userId) ? null : { answer: room }),
)
export const transferRoomHost = changeRoom(
  async (id, userId: number) =>
    normalizeRoomDetail(await roomApi.playerRoomTransferRoomHost(id, { user_id: userId })),
  (room, userId) => (room.host_user_id === userId ? { answer: room } : null),
)
