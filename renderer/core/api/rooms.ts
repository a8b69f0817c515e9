import type { PointsRange, RoomCreateRequest } from '@vostrala/api/records/rooms'
import { communityApi, contentApi, conversationApi, roomApi } from './families'
import { defineMutation } from './mutation'
import { normalizeRoomDetail } from './room-detail'

export interface RoomForm extends Partial<PointsRange> {
  title: string
  game: string
  club_id?: number | null
  event_id?: number | null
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
})

export interface RoomFilters {
  game?: string
  sort?: string
  /** Joined by commas. */
  tags?: string
  code?: string
  club_id?: number | null
  page?: number
  hide_locked?: boolean
  hide_password?: boolean
}

export const listRooms = ({ club_id, page, hide_locked, hide_password, ...filters }: RoomFilters = {}) =>
  roomApi.playerRoomListRooms({
    ...filters,
    club_id: club_id?.toString(),
    page: page?.toString(),
    hide_locked: hide_locked ? 'true' : undefined,
    hide_password: hide_password ? 'true' : undefined,
    page_size: '50',
  })

export const listRoomGames = (clubId?: number | null, mode = 'p2p') =>
  roomApi.playerRoomListRoomGames({ club_id: clubId?.toString(), mode })

export const getRoomStats = () => roomApi.playerRoomRoomStats()
export const getRoom = async (id: number, signal?: AbortSignal) =>
  normalizeRoomDetail(await roomApi.playerRoomGetRoom(id, { signal }))
export const getRoomInvitePreview = (id: number, signal?: AbortSignal) =>
  roomApi.playerRoomGetRoomInvitePreview(id, { signal })
export const resolveRoomCode = async (code: string, signal?: AbortSignal) =>
  (await roomApi.playerRoomResolveRoomCode(code, { signal })).id

export const joinRoom = async (id: number, password?: string, staffConfirmed?: boolean) =>
  normalizeRoomDetail(
    await roomApi.playerRoomJoinRoom(id, {
      password: password || undefined,
      club_staff_confirmed: staffConfirmed,
    }),
  )

export const inviteToRoom = defineMutation({
  send: ({
    roomId,
    userIds = [],
    clubIds = [],
  }: {
    roomId: number
    userIds?: number[]
    clubIds?: number[]
  }) => conversationApi.inviteToRoom(roomId, { user_ids: userIds, club_ids: clubIds }),
  invalidates: [],
})

export const leaveRoom = (id: number) => roomApi.playerRoomLeaveRoom(id)
export const dismissRoom = (id: number) => roomApi.playerRoomDismissRoom(id)

export async function lockRoom(id: number, locked: boolean): Promise<void> {
  await roomApi.playerRoomLockRoom(id, { locked })
}
export async function updateRoomForceRelay(id: number, forceRelay: boolean): Promise<void> {
  await roomApi.playerRoomSetRoomForceRelay(id, { force_relay: forceRelay })
}
export const setRoomNotice = async (id: number, notice: string) =>
  (await roomApi.playerRoomSetRoomNotice(id, { notice })).notice

export const setRoomPoints = defineMutation({
  send: async (id: number, range: PointsRange): Promise<PointsRange> => ({
    min_points: null,
    max_points: null,
    ...(await roomApi.playerRoomSetRoomPoints(id, range)),
  }),
  invalidates: ['rooms', 'club-rooms', 'invite-room', 'join-code-room'],
})

export const createRoomStreamLink = (id: number, title: string, url: string) =>
  roomApi.playerRoomCreateRoomStreamLink(id, { title, url })
export const deleteRoomStreamLink = (id: number, linkId: number) =>
  roomApi.playerRoomDeleteRoomStreamLink(id, linkId)

export const listDepartedMembers = (id: number) => roomApi.playerRoomListDepartedMembers(id)
export const kickRoomMember = async (id: number, userId: number, ban = false) =>
  normalizeRoomDetail(await roomApi.playerRoomKickRoomMember(id, { user_id: userId, ban }))
export const transferRoomHost = async (id: number, userId: number) =>
  normalizeRoomDetail(await roomApi.playerRoomTransferRoomHost(id, { user_id: userId }))

export async function setRoomTags(id: number, tags: string[]) {
  const reply = await communityApi.setRoomTags(id, { tags })
  return { ...reply, tags: reply.tags ?? [] }
}

export async function getGameTags(game: string) {
  const { items, max_per_room } = await contentApi.getGameTags({ game })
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
  const { items } = await communityApi.matchRooms({ game, tags: tags?.join(','), club_id })
  return (items ?? []).map((room) => ({ ...room, tags: room.tags ?? [] }))
}

export const listClubRoomEvents = async (clubId: number) =>
  (await roomApi.playerRoomListRoomEvents(clubId)).items ?? []

export const rollDice = (id: number) => conversationApi.rollDice(id)
export const getLuckyBagStatus = (id: number, distributionId: number) =>
  roomApi.playerRoomLuckyBagStatus(id, distributionId)
export const claimLuckyBag = (id: number, distributionId: number) =>
  roomApi.playerRoomClaimLuckyBag(id, distributionId)
