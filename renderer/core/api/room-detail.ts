import { invalidResponse } from '@vostrala/api/error'
import type { Sent } from '@vostrala/api/records/page'
import type { RoomDetail, RoomMember } from '@vostrala/api/records/rooms'
import { withLists } from './lists'

/** Every room that an operation answers: without an id it is none, and its lists are always there. */
export function normalizeRoomDetail(room: Partial<Sent<RoomDetail>> | undefined): RoomDetail {
  if (!room?.id) throw invalidResponse()
  const detail = withLists(room as Sent<RoomDetail>, 'tags', 'members', 'stream_links')
  return {
    ...detail,
    members: detail.members.map((member: Sent<RoomMember>) => withLists(member, 'honor_medals')),
  }
}
