/*
 * Brings voice's stores, bar, settings and sounds together under one path, and adds small
 * functions that hand server pushes to the stores. Pushes about teams go to the team store, those
 * about permission, microphone and voice state to the voice store. These functions look up their
 * store when they are called, so they don't need one while modules are still loading.
 */
import type { Push } from '@vostrala/ws-protocol'
import { useVoice } from './session/store'
import { useRoomTeams, type TeamsPush } from './teams/store'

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

export const applyRoomTeams = (push: TeamsPush): void => useRoomTeams().apply(push)
/**
 * The result is dropped, so a caller can't wait for the refresh or learn how it ended.
 */
export const refreshRoomTeams = (): void => void useRoomTeams().refresh()
export const applyVoicePermission = (push: Push<'push.voice.permission'>): void =>
  useVoice().applyPermission(push)
export const applyVoiceMicrophone = (push: Push<'push.voice.microphone'>): void =>
  useVoice().applyMicrophone(push)
export const applyVoiceState = (push: Push<'push.voice_state'>): void => useVoice().applyState(push)
