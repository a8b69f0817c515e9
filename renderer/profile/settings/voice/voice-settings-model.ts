/*
 * Gathers what the voice settings panel binds to: devices, microphone test, talk key, widget
 * options and the shared settings refs of the voice module. The device list feeds the microphone
 * test. While a test runs, the meter and its hint follow the test; otherwise they follow the level
 * of the current call, if there is one. The settings refs are passed through as they are, so
 * writing to one changes the setting itself.
 */
import { computed, onScopeDispose } from 'vue'
import { bridge } from '../../../core/bridge'
import {
  gateMode,
  gateModeOptions,
  gateThreshold,
  inputDevice,
  isPushToTalk,
  micOnJoin,
  micOnJoinOptions,
  noiseSuppression,
  noiseSuppressionOptions,
  outputDevice,
  previewTeamSound,
  pushToTalkKey,
  pushToTalkPressed,
  pushToTalkSuspended,
  stopTeamSounds,
  teamSoundPreviewing,
  teamSoundsEnabled,
  useVoice,
  voiceKeyLabel,
} from '../../../voice'
import { useAudioDevices } from './audio-devices'
import { useMicrophoneTest } from './microphone-test'
import { useTalkKey } from './talk-key'
import { useWidgetSettings } from './widget'

/** Returns where a level is on the meter, which shows -80 dB at its left end and -10 dB at its right end. */
export const meterPercent = (db: number): string => `${((Math.min(-10, Math.max(-80, db)) + 80) / 70) * 100}%`

/**
 * A value that is not among the options gets an empty hint.
 */
const hintOf = <T extends string>(options: readonly { value: T; hint: string }[], chosen: T) =>
  options.find(({ value }) => value === chosen)?.hint ?? ''

export function useVoiceSettings() {
  const voice = useVoice()
  // `readDevices` is handed to the microphone test only and stays out of the returned object.
  const { readDevices: _read, ...devices } = useAudioDevices()
  const { testLevel, unprocessed, ...test } = useMicrophoneTest({ readDevices: _read, ...devices })
  const talkKey = useTalkKey()

  function openMicrophoneSettings() {
    // Clears the error when the user returns, so that the permission is offered again. Otherwise the error would stay
    // until the next test, and in free talk there is none.
    window.addEventListener('focus', () => (test.error.value = ''), { once: true })
    return bridge().app.openMicrophoneSettings()
  }

  const liveLevel = computed(() => (test.testing.value ? testLevel.value : voice.gateLevel))

  // The first match wins: an error hides all other hints, and a key change in progress hides the
  // state of the test. With neither a test nor a level, the meter has nothing to show, so the hint
  // asks for a test first.
  function talkKeyHint() {
    const key = voiceKeyLabel(pushToTalkKey.value)
    if (talkKey.keyControlError.value) return talkKey.keyControlError.value
    if (pushToTalkSuspended.value) return '正在更改说话按键，完成后再测试'
    if (test.testStarting.value) return '正在开启麦克风…'
    if (!test.testing.value && !liveLevel.value) return `点击测试麦克风，再按住 ${key} 说话`
    if (!pushToTalkPressed.value) return `等待按住 ${key}，观察音量条是否变绿`
    return `已检测到按住 ${key}，音量条变绿表示${test.testing.value ? '测试音频通过' : '正在发言'}`
  }

  const meterHint = computed(() => {
    if (isPushToTalk()) return talkKeyHint()
    if (test.testing.value)
      return unprocessed.value
        ? '这台电脑用不了 AI 降噪和人声触发，声音会直接发出去'
        : '音量条变绿，表示声音正在发出去'
    if (voice.gateLevel) return '通话中的实时音量，变绿表示别人能听到你'
    return gateMode.value === 'auto' ? '点测试麦克风，说几句话看看' : '点测试麦克风，边说话边拖动滑块'
  })

  // Leaving the panel ends a running preview. Without one, `stopTeamSounds` isn't called, so other
  // team sounds play on.
  onScopeDispose(() => teamSoundPreviewing.value && stopTeamSounds())

  // `errorDenied` goes by how the error text begins, so the wording of that message and this check
  // must change together. If two of the spread groups shared a name, the later one would win.
  return {
    voice,
    ...devices,
    voiceInputDevice: inputDevice,
    voiceOutputDevice: outputDevice,

    ...test,
    errorDenied: computed(() => test.error.value.startsWith('没有麦克风权限')),
    openMicrophoneSettings,
    liveLevel,
    meterHint,
    meterPercent,

    voiceNoiseSuppression: noiseSuppression,
    voiceNoiseSuppressionOptions: noiseSuppressionOptions,
    noiseHint: computed(() => hintOf(noiseSuppressionOptions, noiseSuppression.value)),
    voiceGateMode: gateMode,
    voiceGateModeOptions: gateModeOptions,
    gateHint: computed(() => hintOf(gateModeOptions, gateMode.value)),
    voiceGateThreshold: gateThreshold,
    voiceMicOnJoin: micOnJoin,
    voiceMicOnJoinOptions: micOnJoinOptions,
    micOnJoinHint: computed(() => hintOf(micOnJoinOptions, micOnJoin.value)),

    ...talkKey,
    voicePushToTalkKey: pushToTalkKey,
    voicePushToTalkRecording: pushToTalkSuspended,
    voiceKeyLabel,

    teamSoundPreviewing,
    toggleTeamSoundPreview: previewTeamSound,
    roomTeamSoundsEnabled: teamSoundsEnabled,

    ...useWidgetSettings(),
  }
}
