import type { CloudHostCreateRequest } from '@vostrala/api/records/cloud-hosts'
import { roomApi } from './families'

export interface ModpackFilters {
  source?: string
  loader?: string
  versions?: string[]
  category?: string
  name?: string
  page?: number
  perPage?: number
}

export const getCloudHostCatalog = (roomId: number) =>
  roomApi.playerRoomCloudHostCatalog({ room_id: String(roomId) })
export const listCloudHosts = (roomId?: number) =>
  roomApi.playerRoomListCloudHosts({ room_id: roomId?.toString() })
export const createCloudHost = (body: CloudHostCreateRequest) => roomApi.playerRoomCreateCloudHost(body)

export const listCloudHostModpacks = ({ versions, page = 1, perPage = 9, ...filters }: ModpackFilters) =>
  roomApi.playerRoomListCloudHostMCPacks({
    ...filters,
    versions: versions?.join(','),
    page: String(page),
    per_page: String(perPage),
  })
export const getCloudHostModpack = (source: string, packId: string, loader?: string) =>
  roomApi.playerRoomGetCloudHostMCPack({ source, pack_id: packId, loader })

export const retryCloudHost = (id: number) => roomApi.playerRoomRetryCloudHost(id)
export const deleteCloudHost = (id: number) => roomApi.playerRoomDeleteCloudHost(id)
export const openCloudHost = (id: number) => roomApi.playerRoomOpenCloudHost(id)
export const setRoomCloudHost = (roomId: number, cloudHostId: number | null) =>
  roomApi.playerRoomSetRoomCloudHost(roomId, { cloud_host_id: cloudHostId })
export const getRoomCloudGameStatus = (roomId: number) => roomApi.playerRoomRoomCloudGameStatus(roomId)
