import type {
  CloudHostCatalog,
  CloudHostCreateRequest,
  CloudHostList,
  ModpackDetail,
  ModpackPage,
} from '@vostrala/api/records/cloud-hosts'
import { roomApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'
import { changeRoom } from './room-settings'

export interface ModpackFilters {
  source?: string
  loader?: string
  versions?: string[]
  category?: string
  name?: string
  page?: number
  perPage?: number
}

export const getCloudHostCatalog = async (roomId: number): Promise<CloudHostCatalog> =>
  withLists(await roomApi.playerRoomCloudHostCatalog({ room_id: String(roomId) }), 'groups')
export const listCloudHosts = async (roomId?: number): Promise<CloudHostList> =>
  withLists(await roomApi.playerRoomListCloudHosts({ room_id: roomId?.toString() }), 'items')
/** `_known` holds the ids of the hosts so far. After a lost answer, the new host is the one that isn't among them. */
export const createCloudHost = defineMutation({
  send: (body: CloudHostCreateRequest, _known: readonly number[]) => roomApi.playerRoomCreateCloudHost(body),
  invalidates: ['cloud-hosts'],
  effect: async ({ room_id }, known) => {
    const answer = (await listCloudHosts(room_id)).items.find(({ id }) => !known.includes(id))
    return answer ? { answer } : null
  },
})

export async function listCloudHostModpacks(filters: ModpackFilters): Promise<ModpackPage> {
  const { versions, page = 1, perPage = 9, ...others } = filters
  const reply = await roomApi.playerRoomListCloudHostMCPacks({
    ...others,
    versions: versions?.join(','),
    page: String(page),
    per_page: String(perPage),
  })
  const records = (reply.records ?? []).map((pack) => withLists(pack, 'loaders', 'game_versions'))
  return { ...reply, records }
}
export const getCloudHostModpack = async (
  source: string,
  packId: string,
  loader?: string,
): Promise<ModpackDetail> =>
  withLists(await roomApi.playerRoomGetCloudHostMCPack({ source, pack_id: packId, loader }), 'versions')

export const retryCloudHost = defineMutation({
  send: (id: number) => roomApi.playerRoomRetryCloudHost(id),
  invalidates: ['cloud-hosts'],
})
export const deleteCloudHost = defineMutation({
  send: (id: number) => roomApi.playerRoomDeleteCloudHost(id),
  invalidates: ['cloud-hosts'],
  effect: async (id) => happened(!(await listCloudHosts()).items.some((host) => host.id === id)),
})
export const openCloudHost = (id: number) => roomApi.playerRoomOpenCloudHost(id)
export const setRoomCloudHost = changeRoom(
  async (roomId, hostId: number | null): Promise<void> => {
    await roomApi.playerRoomSetRoomCloudHost(roomId, { cloud_host_id: hostId })
  },
  ({ cloud_host }, hostId) => happened((cloud_host?.id ?? null) === hostId),
  ['cloud-hosts'],
)
export const getRoomCloudGameStatus = (roomId: number) => roomApi.playerRoomRoomCloudGameStatus(roomId)
