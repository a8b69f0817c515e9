import type { ServerFrame } from '@vostrala/ws-protocol'
import { useVoice } from './session/store'
import { useRoomTeams } from './teams/store'

export { useRoomTeams, useVoice }
export { default as VoiceBar } from './bar/VoiceBar.vue'
export type { VoiceSpeaker } from './session/context'

export {
  isVoiceKeyCode,
  mouseButtonCode,
  voiceKeyLabel,
  type VoiceKeyCode,
} from '../../bridge/records/voice-keys'
export { MICROPHONE_DENIED, voiceErrorText } from './error-text'
export * from './preferences/options'
export * from './preferences/settings'
export { wasRoomVoiced } from './preferences/voiced-rooms'
export type { MicTest } from './processor'
export { loadVoiceProcessor } from './processor/load'
export type { VoiceLevel, VoiceProcessingConfig } from './processor/messages'
export { previewTeamSound, stopTeamSounds, teamSoundPreviewing, teamSoundsEnabled } from './teams/sounds'

export const applyRoomTeams = (frame: ServerFrame): void => useRoomTeams().apply(frame)
export const refreshRoomTeams = (): void => void useRoomTeams().refresh()
export const applyVoicePermission = (frame: ServerFrame): void => useVoice().applyPermission(frame)
export const applyVoiceMicrophone = (frame: ServerFrame): void => useVoice().applyMicrophone(frame)
export const applyVoiceState = (frame: ServerFrame): void => useVoice().applyState(frame)
