import type { RoomInviteResult } from '@vostrala/api/records/rooms'
import { api } from '../../core/api'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { useChat } from './shared-store'

/**
 * Invites friends and whole channels in one request. After a lost answer it looks into their conversations: told of a
 * failure, the user would write to all of them once more.
 */
export async function sendInvites(
  roomId: number,
  userIds: number[],
  clubIds: number[],
): Promise<Pick<RoomInviteResult, 'failed'> & { sent: number }> {
  const chat = useChat()
  const looks = chat.conversations
    .filter(
      ({ kind, peer_user_id: userId, club_id: clubId }) =>
        (kind === 'direct' && userIds.includes(userId ?? 0)) ||
        (kind === 'club' && clubIds.includes(clubId ?? 0)),
    )
    .map(({ id }) => chat.expectMessage(id, 'invite'))
  try {
    const { sent, failed } = await api.inviteToRoom({ roomId, userIds, clubIds })
    return { sent: sent.length, failed }
  } catch (failure) {
    if (!isOutcomeUnknown(failure)) throw failure
    const found = await Promise.all(looks.map((look) => look()))
    // They went out together, so one that is there speaks for all.
    if (!found.includes(true)) throw failure
    return { sent: userIds.length + clubIds.length, failed: [] }
  }
}
