import type { RoomInviteResult } from '@vostrala/api/records/rooms'
import { api } from '../../core/api'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { useChat } from './shared-store'

/**
 * Invites friends and whole channels in one request. If the answer gets lost, this function looks for the invites in
 * their conversations. Otherwise the user would see a failure and invite all of them again.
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
    // All invites were sent together, so if one has arrived, all have.
    if (!found.includes(true)) throw failure
    return { sent: userIds.length + clubIds.length, failed: [] }
  }
}
