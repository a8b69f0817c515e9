import { invalidResponse } from '@vostrala/api/error'
import type { Sent } from '@vostrala/api/records/page'
import type { RoomDetail, RoomMember } from '@vostrala/api/records/rooms'
import { withLists } from './lists'

/** Reads a room from a reply. Throws if the room has no id, and adds the lists that are missing. */
export function normalizeRoomDetail(room: Partial<Sent<RoomDetail>> | undefined): RoomDetail {
  if (!room?.id) throw invalidResponse()
  const detail = withLists(room as Sent<RoomDetail>, 'tags', 'members', 'stream_links')
  return {
    ...detail,
    members: detail.members.map((member: Sent<RoomMember>) => withLists(member, 'honor_medals')),
  }
}
