/*
 * Turns one send adapter into a table of typed calls for rooms, cloud hosts, network leases and
 * reports, stream links and lucky bags. The type parameters of an entry fix its arguments and its
 * reply, while the path and the option words are what remains at run time. `endpoints` builds the
 * function from these and gets the adapter, so the choice of transport stays with whoever calls
 * the factory. The table holds no room state of its own: an id returned by one call, such as
 * resolving a room code, must be passed by the caller to the next.
 */
import { endpoints, type ApiAdapter } from './endpoints'
import type { SteamLibrary } from './records/account'
import type * as Cloud from './records/cloud-hosts'
import type * as Net from './records/net'
import type { Items, Sent } from './records/page'
import type * as Rooms from './records/rooms'

/** The filters of the room list. Numbers and switches are sent as texts, too. */
type RoomListQuery = Partial<
  Record<
    'game' | 'sort' | 'tags' | 'code' | 'club_id' | 'page' | 'hide_locked' | 'hide_password' | 'page_size',
    string
  >
>
/**
 * Paging values are texts here, so page 2 is passed as `'2'`. The list of recent rooms differs:
 * its `page` is a number and its `page_size` a text. Every filter may be left out.
 */
type ModpackQuery = Partial<
  Record<'source' | 'loader' | 'versions' | 'category' | 'name' | 'page' | 'per_page', string>
>
/**
 * The intersection applies to both members of the union, so a report of either shape must also
 * carry the reporter's fields. A report without them doesn't compile.
 */
type NetReport = (Net.JoinNetReport | Net.NetSampleReport) & Net.NetReporter
/**
 * Both fields are optional, and so is the whole body in the join call. A room can thus be joined
 * with its id alone, and a password or a staff confirmation is added only when there is one.
 */
type JoinBody = { password?: string; club_staff_confirmed?: boolean }

/**
 * The return type is inferred from the table, so callers are checked against the entries
 * themselves. Changing a tuple or a reply type here shows up as compile errors at the places that
 * use it, but nothing in this code compares a reply with its declared type at run time.
 */
export function createRoomApi(send: ApiAdapter) {
  // In each type argument list the tuple comes first and the reply second. Tuple labels are erased
  // by TypeScript, so only the position of an argument counts. Keep the tuple in the order of the
  // placeholders: `[id, linkID]` belongs to `/rooms/{id}/streams/{linkID}`, and since both are
  // numbers, the compiler wouldn't notice if a caller swapped them.
  const { get, post, del } = endpoints(send)
  // The option words must agree with the types beside them. Entries with `'no-reply'` name no
  // reply type, and those with `'empty-body'` take either no body or an optional one. Entries
  // typed `unknown` do have a reply, but the caller must narrow it before use. Every path that
  // starts with `/cloud-hosts` is marked `'slow'`, as are the Steam library and the call that
  // attaches a cloud host to a room; the poll of a room's game status isn't. That attaching call
  // accepts `null` in place of a host's id.
  return {
    playerRoomSetRoomPoints: post<[id: number, body: Rooms.PointsRange], Partial<Rooms.PointsRange>>(
      '/rooms/{id}/points',
    ),
    playerRoomListRecentRooms: get<
      [query?: { page?: number; page_size?: string }],
      Sent<Rooms.RecentRoomsPage>
    >('/rooms/recent'),
    playerRoomStartNetworkTest: post<[body: { id: string }], Net.NetworkTestAllocation>('/me/network-tests'),
    playerRoomStopNetworkTest: del<[testID: string]>('/me/network-tests/{testID}', 'no-reply'),
    playerRoomMySteamLibrary: get<[], Sent<SteamLibrary>>('/me/steam/library', 'slow'),
    playerRoomListRoomEvents: get<[id: number], Items<Rooms.ClubRoomEvent>>('/clubs/{id}/room-events'),
    playerRoomListRoomGames: get<[query?: { club_id?: string; mode?: string }], Items<Rooms.RoomGame>>(
      '/room-games',
    ),
    playerRoomRoomStats: get<[], Rooms.RoomStats>('/rooms/stats'),
    playerRoomResolveRoomCode: get<[code: string], { id: number }>('/rooms/by-code/{code}'),
    playerRoomCloudHostCatalog: get<[query?: { room_id?: string }], Sent<Cloud.CloudHostCatalog>>(
      '/cloud-hosts/catalog',
      'slow',
    ),
    playerRoomListCloudHostMCPacks: get<[query?: ModpackQuery], Sent<Cloud.ModpackPage>>(
      '/cloud-hosts/modpacks',
      'slow',
    ),
    playerRoomGetCloudHostMCPack: get<
      [query: { source: string; pack_id: string; loader?: string }],
      Sent<Cloud.ModpackDetail>
    >('/cloud-hosts/modpacks/detail', 'slow'),
    playerRoomListCloudHosts: get<[query?: { room_id?: string }], Sent<Cloud.CloudHostList>>(
      '/cloud-hosts',
      'slow',
    ),
    playerRoomCreateCloudHost: post<[body: Cloud.CloudHostCreateRequest], Cloud.CloudHost>(
      '/cloud-hosts',
      'slow',
    ),
    playerRoomRetryCloudHost: post<[id: number], Cloud.CloudHost>(
      '/cloud-hosts/{id}/retry',
      'empty-body',
      'slow',
    ),
    playerRoomOpenCloudHost: post<[id: number], { url: string }>(
      '/cloud-hosts/{id}/open',
      'empty-body',
      'slow',
    ),
    playerRoomDeleteCloudHost: del<[id: number]>('/cloud-hosts/{id}', 'no-reply', 'slow'),
    playerRoomSetRoomCloudHost: post<[id: number, body: { cloud_host_id: number | null }], unknown>(
      '/rooms/{id}/cloud-host',
      'slow',
    ),
    playerRoomRoomCloudGameStatus: get<[id: number], Cloud.CloudGameStatus>(
      '/rooms/{id}/cloud-host/game-status',
    ),
    playerRoomListRooms: get<[query?: RoomListQuery], Sent<Rooms.RoomListPage>>('/rooms'),
    playerRoomCreateRoom: post<[body: Rooms.RoomCreateRequest], Sent<Rooms.RoomDetail>>('/rooms'),
    playerRoomGetRoom: get<[id: number], Sent<Rooms.RoomDetail>>('/rooms/{id}'),
    playerRoomGetRoomInvitePreview: get<[id: number], Sent<Rooms.RoomSummary>>('/rooms/{id}/invite-preview'),
    playerRoomJoinRoom: post<[id: number, body?: JoinBody], Sent<Rooms.RoomDetail>>(
      '/rooms/{id}/join',
      'empty-body',
    ),
    playerRoomLeaveRoom: post<[id: number], Sent<Rooms.SettleResult>>('/rooms/{id}/leave', 'empty-body'),
    playerRoomLockRoom: post<[id: number, body: { locked: boolean }], unknown>('/rooms/{id}/lock'),
    playerRoomSetRoomForceRelay: post<[id: number, body: { force_relay: boolean }], unknown>(
      '/rooms/{id}/relay',
    ),
    playerRoomSetRoomNotice: post<[id: number, body: { notice: string }], { notice: string }>(
      '/rooms/{id}/notice',
    ),
    playerRoomSetRoomStream: post<[id: number, body: Record<string, unknown>], unknown>('/rooms/{id}/stream'),
    playerRoomCreateRoomStreamLink: post<
      [id: number, body: { title: string; url: string }],
      Rooms.StreamLink
    >('/rooms/{id}/streams'),
    playerRoomDeleteRoomStreamLink: del<[id: number, linkID: number]>(
      '/rooms/{id}/streams/{linkID}',
      'no-reply',
    ),
    playerRoomRoomLease: post<[id: number, body?: { force_relay?: true }], Net.RoomNetLease>(
      '/rooms/{id}/net/lease',
      'empty-body',
    ),
    playerRoomRoomNetReport: post<[id: number, body: NetReport], Net.NetReportReply>(
      '/rooms/{id}/net/report',
    ),
    playerRoomRoomNetEvents: post<[id: number, body: Net.NetTraceBatch]>(
      '/rooms/{id}/net/events',
      'no-reply',
    ),
    playerRoomRoomNetQualityReport: post<[id: number, body: Net.NetQualityReport], Net.NetQualityRows>(
      '/rooms/{id}/net/quality',
    ),
    playerRoomRoomNetQuality: get<[id: number], Net.NetQualityRows>('/rooms/{id}/net/quality'),
    playerRoomRoomSteamOwnership: get<[id: number], unknown>('/rooms/{id}/steam-ownership'),
    playerRoomListDepartedMembers: get<[id: number], Sent<{ members: Rooms.DepartedMember[] }>>(
      '/rooms/{id}/departed',
    ),
    playerRoomKickRoomMember: post<
      [id: number, body: { user_id: number; ban: boolean }],
      Sent<Rooms.RoomDetail>
    >('/rooms/{id}/kick'),
    playerRoomTransferRoomHost: post<[id: number, body: { user_id: number }], Sent<Rooms.RoomDetail>>(
      '/rooms/{id}/transfer',
    ),
    playerRoomDismissRoom: post<[id: number]>('/rooms/{id}/dismiss', 'empty-body', 'no-reply'),
    playerRoomLuckyBagStatus: get<[id: number, distributionID: number], Rooms.LuckyBagStatus>(
      '/rooms/{id}/lucky-bags/{distributionID}',
    ),
    playerRoomClaimLuckyBag: post<[id: number, distributionID: number], Rooms.LuckyBagClaimResult>(
      '/rooms/{id}/lucky-bags/{distributionID}/claim',
    ),
  }
}
