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

/** The teams' store reads these snapshots and those of the pushes in one place. */
export const listRoomTeams = (roomId: number) => conversationApi.roomTeams(roomId)

async function snapshotWithMember(roomId: number, userId: number, isThere: (teamId: number) => boolean) {
  const answer = await listRoomTeams(roomId)
  const membership = answer.memberships?.find(({ user_id }) => user_id === userId)
  return isThere(membership?.team_id ?? 0) ? { answer } : null
}

/** `known`: the ids of the teams that there were before, by which the new one is told if its answer gets lost. */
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
 * Asked again, the server gives the publisher that it has already made for this user. Only so can one whose answer
 * got lost be stopped: nothing else tells its id.
 */
export const startMatchMedia = repeatable((matchId: number, withGameAudio: boolean) =>
  conversationApi.startMatchMedia(matchId, { with_game_audio: withGameAudio }),
)
/** Stopped twice is stopped; one that goes on has nobody left who knows its id. */
export const stopMatchMedia = repeatable(async (publisherId: number): Promise<void> => {
  await conversationApi.stopMatchMedia(publisherId)
})
export const getMatchMediaStatus = (publisherId: number) =>
  conversationApi.matchMediaPublisherStatus(publisherId)
