import { invalidResponse } from '@vostrala/api/error'
import type { RoomDetail } from '@vostrala/api/records/rooms'

/** Every room that an operation answers: without an id it is none, and its lists are always there. */
export function normalizeRoomDetail(room: Partial<RoomDetail> | undefined): RoomDetail {
  if (!room?.id) throw invalidResponse()
  return { ...(room as RoomDetail), members: room.members ?? [], stream_links: room.stream_links ?? [] }
}
