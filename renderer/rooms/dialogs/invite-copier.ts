import type { RoomDetail } from '@vostrala/api/records/rooms'
import { siteLinks } from '@vostrala/site'
import { buildRoomInviteText } from '../../chat'
import { gameName } from '../../core/catalog'
import { useCopied } from '../../ui'

const roomJoinLink = (code: string) => siteLinks.join(code)

/** Copies the text by which a room is shared in other chat programs. */
export function useInviteCopier() {
  const { copied, copy } = useCopied({ isInvite: true })
  const copyRoomInvite = (room: RoomDetail, password: string) =>
    copy(
      buildRoomInviteText({
        template: room.club_invite_template,
        club: room.club_name,
        title: room.title,
        game: gameName(room.game),
        roomCode: room.code,
        siteUrl: roomJoinLink(room.code),
        password,
      }),
    )
  return { copied, copyRoomInvite }
}
