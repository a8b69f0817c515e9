import { invalidResponse } from '@vostrala/api/error'
import type { RoomDetail } from '@vostrala/api/records/rooms'

/** Every room that an operation answers: without an id it is none, and its lists are always there. */
export async function normalizeRoomDetail(reply: Promise<Partial<RoomDetail>>): Promise<RoomDetail> {
  const room = await reply
  if (!room.id) throw invalidResponse()
  return { ...(room as RoomDetail), members: room.members ?? [], stream_links: room.stream_links ?? [] }
}
