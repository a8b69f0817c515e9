import type { VoicePolicy, VoiceToken } from '@vostrala/api/records/voice'
import { conversationApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened, repeatable } from './mutation'
import { normalizeRoomDetail } from './room-detail'
import { changeRoom } from './room-settings'

export const getVoiceToken = async (roomId: number): Promise<VoiceToken> =>
  withLists(await conversationApi.voiceToken(roomId), 'ice_servers', 'participants')

export const muteRoomMember = changeRoom(
  async (id, userId: number, muted: boolean): Promise<void> => {
    await conversationApi.muteRoomMember(id, { user_id: userId, muted })
  },
  ({ members }, userId, muted) =>
    happened(members.some((member) => member.user_id === userId && member.voice_muted === muted)),
)
export const setRoomVoicePolicy = changeRoom(
  (id, { mute_all, allow_unmute }: VoicePolicy) =>
    conversationApi.setRoomVoicePolicy(id, { mute_all, allow_unmute }),
  (room, policy) =>
    room.voice_mute_all === policy.mute_all && room.voice_allow_unmute === policy.allow_unmute
      ? { answer: policy }
      : null,
)

/** Returned as received: the teams' store reads these snapshots in the same way as those from pushes. */
export const listRoomTeams = (roomId: number) => conversationApi.roomTeams(roomId)

async function snapshotWithMember(roomId: number, userId: number, isThere: (teamId: number) => boolean) {
  const answer = await listRoomTeams(roomId)
  const membership = answer.memberships?.find(({ user_id }) => user_id === userId)
  return isThere(membership?.team_id ?? 0) ? { answer } : null
}

/** `_known` holds the ids of the teams so far. After a lost answer, the new team is the one that isn't among them. */
export const createRoomTeam = defineMutation({
  send: (roomId: number, userId: number, _known: readonly number[]) =>
    conversationApi.createRoomTeam(roomId, { user_id: userId }),
  invalidates: [],
  effect: (roomId, userId, known) =>
    snapshotWithMember(roomId, userId, (teamId) => teamId !== 0 && !known.includes(teamId)),
})
export const setRoomMemberTeam = defineMutation({
  send: (roomId: number, userId: number, teamId: number) =>
    conversationApi.setRoomMemberTeam(roomId, userId, { team_id: teamId }),
  invalidates: [],
  effect: (roomId, userId, wanted) => snapshotWithMember(roomId, userId, (teamId) => teamId === wanted),
})

export const listRoomMatches = async (roomId: number) =>
  (await conversationApi.listRoomMatches(roomId)).items ?? []
export const setRoomMatch = changeRoom(
  async (id, matchId: number | null) =>
    normalizeRoomDetail(await conversationApi.setRoomMatch(id, { match_id: matchId })),
  (room, matchId) => ((room.current_match?.id ?? null) === matchId ? { answer: room } : null),
)

export const getRoomMediaAvailability = (roomId: number) => conversationApi.roomMediaAvailability(roomId)

/**
 * If repeated, returns the publisher that the server has already created for this user. After a lost answer, nothing
 * else tells the publisher's id, which is needed to stop it.
 */
export const startMatchMedia = repeatable((matchId: number, withGameAudio: boolean) =>
  conversationApi.startMatchMedia(matchId, { with_game_audio: withGameAudio }),
)
/** Stopping twice does no harm. The caller forgets the id, so after a lost request the publisher would go on. */
export const stopMatchMedia = repeatable(async (publisherId: number): Promise<void> => {
  await conversationApi.stopMatchMedia(publisherId)
})
export const getMatchMediaStatus = (publisherId: number) =>
  conversationApi.matchMediaPublisherStatus(publisherId)
