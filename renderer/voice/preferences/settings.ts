import { ref } from 'vue'
import { isVoiceKeyCode } from '../../../bridge/records/voice-keys'
import { oneOf, storedRef } from '../../core/stored'
import type { VoiceProcessingConfig } from '../processor/messages'
import type { GateMode, MicOnJoin, NoiseSuppression } from './options'
import { wholeWithin } from './whole-within'

export const defaultAudioDevice = 'default'
export const defaultPushToTalkKey = 'KeyV'

const setting: typeof storedRef = (name, read) => storedRef(`vostrala.voice.${name}`, read)

const device = (text: string | null) => text || defaultAudioDevice

const whole = (min: number, max: number, otherwise: number) => (text: string | null) =>
  text?.trim() && Number.isFinite(Number(text)) ? wholeWithin(Number(text), min, max) : otherwise

export const inputDevice = setting('inputDevice', device)
export const outputDevice = setting('outputDevice', device)
export const micOnJoin = setting('micOnJoin', oneOf<MicOnJoin>('never', 'remember', 'always'))
export const micWasOn = setting('micWasOn', (text) => text === '1')
export const gateMode = setting('gateMode', oneOf<GateMode>('off', 'auto', 'manual', 'push-to-talk'))
export const pushToTalkKey = setting('pushToTalkKey', (text) =>
  isVoiceKeyCode(text) ? text : defaultPushToTalkKey,
)
export const noiseSuppression = setting(
  'noiseSuppression',
  oneOf<NoiseSuppression>('standard', 'enhanced', 'off'),
)
export const gateThreshold = setting('gateThreshold', whole(-80, -10, -50))
export const inputVolume = setting('inputVolume', whole(0, 100, 100))
export const outputVolume = setting('outputVolume', whole(0, 100, 100))

export const pushToTalkPressed = ref(false)
/** Increased by every report about the talk key. Each report extends the time in which the worklet sends sound. */
export const voiceKeyRevision = ref(0)
/** True while the user chooses a new talk key in the settings. No key is watched then, and nothing is sent. */
export const pushToTalkSuspended = ref(false)

export const isPushToTalk = (): boolean => gateMode.value === 'push-to-talk'

export const micOnJoinWanted = (): boolean =>
  micOnJoin.value === 'always' || (micOnJoin.value === 'remember' && micWasOn.value)

export const micConstraints = () => ({
  deviceId: { ideal: inputDevice.value },
  echoCancellation: true,
  noiseSuppression: noiseSuppression.value === 'standard',
  autoGainControl: true,
})

/** Returns the settings of the voice processing, or null if the microphone's sound can be sent as it is. */
export function voiceProcessingConfig(): VoiceProcessingConfig | null {
  const mode = gateMode.value
  const denoise = noiseSuppression.value === 'enhanced'
  if (!denoise && mode === 'off' && inputVolume.value === 100) return null
  const common = { denoise, openDb: gateThreshold.value, gain: inputVolume.value / 100 }
  return mode === 'push-to-talk'
    ? { ...common, gate: 'off', transmit: pushToTalkPressed.value && !pushToTalkSuspended.value }
    : { ...common, gate: mode }
}
