import type { RoomTeamsSnapshot, VoiceParticipantState } from '@vostrala/api/records/voice'

export const membershipOf = (snapshot: RoomTeamsSnapshot | null, userId: number | null | undefined) =>
  snapshot?.memberships.find(({ user_id }) => user_id === userId)

/** Whether a voice state is from its member's present channel, else it is outdated. Undefined for an unknown member. */
export function isInOwnChannel(snapshot: RoomTeamsSnapshot | null, participant: VoiceParticipantState) {
  const membership = membershipOf(snapshot, participant.user_id)
  const { channel_id = 0, channel_revision = 0 } = participant
  return membership && membership.team_id === channel_id && membership.revision === channel_revision
}
