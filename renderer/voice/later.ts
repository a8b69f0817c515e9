import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import { reactive } from 'vue'
import { registerPushReceivers } from '../app/push'

// Seams: what the frame asks of voice. There is never a session, so the microphone stays off and nobody has a team.

const voice = reactive({
  /** The room of the voice session. */
  roomId: null as number | null,
  status: 'idle' as 'idle' | 'connected',
  speakers: [] as { userId: number }[],
  micEnabled: false,
  /** The account's phone is to stand in for a missing microphone. */
  phoneVoiceOpen: false,
  toggleMic: (_on: boolean): void => {},
})
export const useVoice = () => voice

const roomTeams = reactive({ snapshot: null as RoomTeamsSnapshot | null })
export const useRoomTeams = () => roomTeams

/** Whether voice was used in the room; null when this machine can't tell. */
export const wasRoomVoiced = (_roomId: number): boolean | null => false

registerPushReceivers({
  applyRoomTeams: () => {},
  refreshRoomTeams: () => {},
  applyVoicePermission: () => {},
  applyVoiceMicrophone: () => {},
  applyVoiceState: () => {},
})
