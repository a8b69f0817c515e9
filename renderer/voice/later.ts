import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import type { ServerFrame } from '@vostrala/ws-protocol'
import { reactive } from 'vue'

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

export const applyRoomTeams = (_frame: ServerFrame): void => {}
export const refreshRoomTeams = (): void => {}
export const applyVoicePermission = (_frame: ServerFrame): void => {}
export const applyVoiceMicrophone = (_frame: ServerFrame): void => {}
export const applyVoiceState = (_frame: ServerFrame): void => {}
