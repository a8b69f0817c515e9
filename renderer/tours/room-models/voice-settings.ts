import { computed, ref } from 'vue'
import { meterPercent } from '../../profile/settings/voice/voice-settings-model'
import {
  gateModeOptions,
  isVoiceKeyCode,
  micOnJoinOptions,
  noiseSuppressionOptions,
  voiceKeyLabel,
} from '../../voice'
import type { DemoMembers, TourWorld } from '../scope/world'

export function voiceSettings({ state, testing, guarded }: TourWorld): DemoMembers<'VoiceSettings'> {
  const { mode, talkKey, recording, pressed } = state
  const byKey = computed(() => mode.value === 'push-to-talk')

  const meterHint = computed(() => {
    if (!byKey.value) return testing.value ? '音量条变绿，表示声音正在发出去' : '点测试麦克风，说几句话看看'
    const key = voiceKeyLabel(talkKey.value)
    if (recording.value) return '正在更改说话按键，完成后再测试'
    if (!testing.value) return `点击测试麦克风，再按住 ${key} 说话`
    return pressed.value
      ? `已检测到按住 ${key}，音量条变绿表示测试音频通过`
      : `等待按住 ${key}，观察音量条是否变绿`
  })

  const recordTalkKey = guarded((event: KeyboardEvent) => {
    if (!recording.value || !isVoiceKeyCode(event.code)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    talkKey.value = event.code
    recording.value = false
  })

  return {
    inputOptions: ref([{ value: 'default', label: '系统默认' }]),
    shownInput: ref('default'),
    voiceInputDevice: ref('default'),
    outputOptions: ref([{ value: 'default', label: '系统默认' }]),
    shownOutput: ref('default'),
    voiceOutputDevice: ref('default'),

    noiseHint: ref('减少普通环境声，适合大多数情况'),
    voiceNoiseSuppression: ref('standard'),
    voiceNoiseSuppressionOptions: noiseSuppressionOptions,
    micOnJoinHint: ref('加入语音后先听，需要手动开麦'),
    voiceMicOnJoin: ref('never'),
    voiceMicOnJoinOptions: micOnJoinOptions,

    gateHint: computed(() => (byKey.value ? '按住指定按键说话' : '打开麦克风后一直发送声音')),
    voiceGateMode: mode,
    voiceGateModeOptions: gateModeOptions,
    voiceGateThreshold: ref(-50),

    voicePushToTalkKey: talkKey,
    voicePushToTalkRecording: recording,
    voiceKeyLabel,
    recordTalkKey,
    keyControlError: ref(''),

    testing,
    testDisabled: computed(() => recording.value && !testing.value),
    toggleTest: guarded(() => void (testing.value = !testing.value)),
    liveLevel: computed(() =>
      testing.value ? { db: -30, open: !byKey.value || (pressed.value && !recording.value) } : null,
    ),
    meterHint,
    meterPercent,

    teamSoundPreviewing: ref(false),
    roomTeamSoundsEnabled: ref(true),
    widget: ref({ enabled: false, hideWhenSilent: false, clickThrough: false, transparent: false }),
    widgetScreenPermission: ref('granted'),
  }
}
