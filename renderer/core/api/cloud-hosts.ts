import type {
  CloudHostCatalog,
  CloudHostCreateRequest,
  CloudHostList,
  ModpackDetail,
  ModpackPage,
} from '@vostrala/api/records/cloud-hosts'
import { roomApi } from './families'
import { withLists } from './lists'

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
export const createCloudHost = (body: CloudHostCreateRequest) => roomApi.playerRoomCreateCloudHost(body)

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

export const retryCloudHost = (id: number) => roomApi.playerRoomRetryCloudHost(id)
export const deleteCloudHost = (id: number) => roomApi.playerRoomDeleteCloudHost(id)
export const openCloudHost = (id: number) => roomApi.playerRoomOpenCloudHost(id)
export const setRoomCloudHost = (roomId: number, cloudHostId: number | null) =>
  roomApi.playerRoomSetRoomCloudHost(roomId, { cloud_host_id: cloudHostId })
export const getRoomCloudGameStatus = (roomId: number) => roomApi.playerRoomRoomCloudGameStatus(roomId)
