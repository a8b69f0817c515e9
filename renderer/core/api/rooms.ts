/*
 * Lists rooms, creates, joins, leaves and closes them, and handles invitations, dice and lucky
 * bags. Replies with a whole room go through `normalizeRoomDetail`, and missing lists in other
 * replies become empty arrays, so callers can loop over them without a check. Where a mutation has
 * an `effect`, it looks up what the server holds now, through `fetchMe`, `getRoom` or the status
 * of a bag. What it finds stands in for a lost answer, and null leaves the change unconfirmed.
 */
import { ApiError } from '@vostrala/api/error'
import type { Sent } from '@vostrala/api/records/page'
import type {
  LuckyBagClaimResult,
  PointsRange,
  RecentRoomsPage,
  RoomCreateRequest,
  RoomDetail,
  RoomInviteResult,
  RoomListPage,
  RoomSummary,
  SettleResult,
} from '@vostrala/api/records/rooms'
import { fetchMe } from '../session'
import { communityApi, contentApi, conversationApi, roomApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'
import { RECENT_ROOMS_PER_PAGE } from './page-sizes'
import { normalizeRoomDetail } from './room-detail'

export interface RoomForm extends Partial<PointsRange> {
  title: string
  game: string
  club_id?: number | null
  event_id?: number | null
  /**
   * Counts only together with an event: `createRoom` sends null instead if `event_id` is missing.
   */
  match_id?: number | null
  max_players: number
  password?: string
  club_staff_confirmed?: boolean
  notice?: string
  tags?: string[]
  force_relay?: boolean
  mode: RoomCreateRequest['mode']
}

export const createRoom = defineMutation({
  // Missing ids are sent as null. An empty password, a flag that is false and a limit that is null
  // become undefined, and JSON leaves such fields out.
  send: async (form: RoomForm) =>
    normalizeRoomDetail(
      await roomApi.playerRoomCreateRoom({
        title: form.title,
        game: form.game,
        club_id: form.club_id ?? null,
        event_id: form.event_id ?? null,
        match_id: form.event_id ? (form.match_id ?? null) : null,
        max_players: form.max_players,
        min_points: form.min_points ?? undefined,
        max_points: form.max_points ?? undefined,
        password: form.password || undefined,
        club_staff_confirmed: form.club_staff_confirmed || undefined,
        notice: form.notice ?? '',
        tags: form.tags ?? [],
        force_relay: form.force_relay || undefined,
        mode: form.mode,
      }),
    ),
  invalidates: ['ticket-status', 'ticket-ledger'],
  // A user is never in two rooms. If title, game and kind of access match, the room that they host now is the new one.
  // Without the last check, a user who wants a password could get the open room of an earlier try.
  effect: async ({ title, game, password }) => {
    const { user, active_room } = await fetchMe()
    // Also covers a user who is in no room: undefined differs from the title, so no room is
    // loaded.
    if (active_room?.title !== title) return null
    const room = await getRoom(active_room.id)
    // Both sides are reduced to booleans. The password "1234" matches a room whose `has_password`
    // is true, and an empty or missing password matches a room without one.
    const isMeant = room.game === game && !room.has_password === !password
    // The user could also be a guest in someone else's room with the same title and game, so the
    // host is compared as well.
    return room.host_user_id === user.id && isMeant ? { answer: room } : null
  },
})

export interface RoomFilters {
  game?: string
  sort?: string
  /** Separated by commas. */
  tags?: string
  code?: string
  club_id?: number | null
  page?: number
  hide_locked?: boolean
  hide_password?: boolean
}

const readSummary = (room: Sent<RoomSummary>): RoomSummary => withLists(room, 'tags')

export async function listRooms(filters: RoomFilters = {}): Promise<RoomListPage> {
  // These four are taken out because they are sent as strings. The other filters are passed on
  // unchanged.
  const { club_id, page, hide_locked, hide_password, ...others } = filters
  // A filter that is off is sent as undefined, not as "false". With `club_id` 3, `page` 2 and
  // `hide_locked` false, the query has "3", "2" and no value for `hide_locked`.
  const reply = await roomApi.playerRoomListRooms({
    ...others,
    club_id: club_id?.toString(),
    page: page?.toString(),
    hide_locked: hide_locked ? 'true' : undefined,
    hide_password: hide_password ? 'true' : undefined,
    page_size: '50',
  })
  return { ...reply, items: (reply.items ?? []).map(readSummary) }
}
/**
 * Asks for no particular page and returns the rooms without the paging data of the reply.
 */
export const listClubRooms = async (clubId: number) => (await listRooms({ club_id: clubId })).items

export async function playerRoomListRecentRooms(
  page: number,
  signal?: AbortSignal,
): Promise<RecentRoomsPage> {
  const paging = { page, page_size: String(RECENT_ROOMS_PER_PAGE) }
  return withLists(await roomApi.playerRoomListRecentRooms(paging, { signal }), 'items')
}

export const listRoomGames = async (clubId?: number | null, mode = 'p2p') =>
  withLists(await roomApi.playerRoomListRoomGames({ club_id: clubId?.toString(), mode }), 'items')

export const getRoomStats = () => roomApi.playerRoomRoomStats()
/**
 * Rejects if the reply has no room id. Checks after a lost answer use this too, so such a reply
 * can't pass for a confirmed change.
 */
export const getRoom = async (id: number, signal?: AbortSignal) =>
  normalizeRoomDetail(await roomApi.playerRoomGetRoom(id, { signal }))
/**
 * A preview is only a summary: it gets its `tags` filled in, but not the member and link lists
 * that `getRoom` adds.
 */
export const getRoomInvitePreview = async (id: number, signal?: AbortSignal) =>
  readSummary(await roomApi.playerRoomGetRoomInvitePreview(id, { signal }))
export const resolveRoomCode = async (code: string, signal?: AbortSignal) =>
  (await roomApi.playerRoomResolveRoomCode(code, { signal })).id

export const joinRoom = defineMutation<[id: number, password?: string, staffConfirmed?: boolean], RoomDetail>(
  {
    // An empty password is sent as undefined, so a form field left blank counts as no password.
    // `staffConfirmed` is passed on as it is, even if false.
    send: async (id, password, staffConfirmed) =>
      normalizeRoomDetail(
        await roomApi.playerRoomJoinRoom(id, {
          password: password || undefined,
          club_staff_confirmed: staffConfirmed,
        }),
      ),
    invalidates: [],
    effect: async (id) => {
      const room = await getRoom(id)
      // The server sends the notice only to members of the room, so a notice means that the user is one.
      return room.notice == null ? null : { answer: room }
    },
  },
)

interface RoomInvitation {
  roomId: number
  userIds?: number[]
  clubIds?: number[]
}
/**
 * There is no `effect`, so after a lost answer nothing here can tell whether the invitations went
 * out.
 */
export const inviteToRoom = defineMutation({
  send: async ({ roomId, userIds = [], clubIds = [] }: RoomInvitation): Promise<RoomInviteResult> => {
    const body = { user_ids: userIds, club_ids: clubIds }
    return withLists(await conversationApi.inviteToRoom(roomId, body), 'sent', 'failed')
  },
  invalidates: [],
})

export const leaveRoom = defineMutation({
  send: async (id: number): Promise<SettleResult> =>
    withLists(await roomApi.playerRoomLeaveRoom(id), 'new_medals'),
  invalidates: [],
  // What the user has earned got lost with the answer, so this returns zeros. The growth page shows the true figures.
  effect: async (id) => {
    const nothing = { settled: false, exp: 0, minutes: 0, game: '', total_exp: 0, new_medals: [] }
    // If the user is still in this room, the request had no effect. Being in no room, or in
    // another one, counts as having left.
    return (await fetchMe()).active_room?.id === id ? null : { answer: nothing }
  },
})

/**
 * A dismissed room may still load with the status `closed` or may be gone, so a 404 counts as
 * closed too. Other errors are thrown on, because a failed connection says nothing about the room.
 */
async function isClosed(id: number): Promise<boolean> {
  try {
    return (await getRoom(id)).status === 'closed'
  } catch (error) {
    if (error instanceof ApiError && error.status === 404) return true
    throw error
  }
}
export const dismissRoom = defineMutation({
  send: async (id: number): Promise<void> => {
    await roomApi.playerRoomDismissRoom(id)
  },
  invalidates: ['rooms'],
  effect: async (id) => happened(await isClosed(id)),
})

export const listDepartedMembers = async (id: number) =>
  withLists(await roomApi.playerRoomListDepartedMembers(id), 'members')

export async function getGameTags(game: string) {
  const { items, max_per_room } = await contentApi.getGameTags({ game })
  // The default of 4 applies only if the server names no limit. A limit of 0 is kept.
  return { items: items ?? [], maxPerRoom: max_per_room ?? 4 }
}

export async function matchRooms({
  game,
  tags,
  club_id,
}: {
  game?: string
  tags?: string[]
  club_id?: number | null
}) {
  // The tags "a" and "b" are sent as "a,b". Without `tags`, the value stays undefined.
  const { items } = await communityApi.matchRooms({ game, tags: tags?.join(','), club_id })
  return (items ?? []).map((room) => withLists(room, 'tags'))
}

export const listClubRoomEvents = async (clubId: number) =>
  (await roomApi.playerRoomListRoomEvents(clubId)).items ?? []

export const rollDice = (id: number) => conversationApi.rollDice(id)
export const getLuckyBagStatus = (id: number, distributionId: number) =>
  roomApi.playerRoomLuckyBagStatus(id, distributionId)
export const claimLuckyBag = defineMutation({
  send: (id: number, distributionId: number): Promise<LuckyBagClaimResult> =>
    roomApi.playerRoomClaimLuckyBag(id, distributionId),
  invalidates: [],
  effect: async (id, distributionId) => {
    const { claim } = await getLuckyBagStatus(id, distributionId)
    // A prize without its `kind` would be announced as goods. Null prevents this, and the card shows only its name.
    const isWhole = claim && (!claim.won || claim.prize?.kind)
    // A claim that won nothing is whole without a prize. No claim at all, or a win whose prize
    // lacks its `kind`, gives null.
    return isWhole ? { answer: claim as LuckyBagClaimResult } : null
  },
})
