import type { VoicePolicy } from '@vostrala/api/records/voice'
import { conversationApi } from './families'
import { normalizeRoomDetail } from './room-detail'

export const getVoiceToken = (roomId: number) => conversationApi.voiceToken(roomId)
export async function muteRoomMember(roomId: number, userId: number, muted: boolean): Promise<void> {
  await conversationApi.muteRoomMember(roomId, { user_id: userId, muted })
}
export const setRoomVoicePolicy = (roomId: number, { mute_all, allow_unmute }: VoicePolicy) =>
  conversationApi.setRoomVoicePolicy(roomId, { mute_all, allow_unmute })

export const listRoomTeams = (roomId: number) => conversationApi.roomTeams(roomId)
export const createRoomTeam = (roomId: number, userId: number) =>
  conversationApi.createRoomTeam(roomId, { user_id: userId })
export const setRoomMemberTeam = (roomId: number, userId: number, teamId: number) =>
  conversationApi.setRoomMemberTeam(roomId, userId, { team_id: teamId })

export const listRoomMatches = async (roomId: number) =>
  (await conversationApi.listRoomMatches(roomId)).items ?? []
export const setRoomMatch = async (roomId: number, matchId: number | null) =>
  normalizeRoomDetail(await conversationApi.setRoomMatch(roomId, { match_id: matchId }))

export const getRoomMediaAvailability = (roomId: number) => conversationApi.roomMediaAvailability(roomId)
export const startMatchMedia = (matchId: number, withGameAudio: boolean) =>
  conversationApi.startMatchMedia(matchId, { with_game_audio: withGameAudio })
export async function stopMatchMedia(publisherId: number): Promise<void> {
  await conversationApi.stopMatchMedia(publisherId)
}
export const getMatchMediaStatus = (publisherId: number) =>
  conversationApi.matchMediaPublisherStatus(publisherId)
