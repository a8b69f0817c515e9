import { computed, shallowRef, useId } from 'vue'
import type { DemoMembers, TourWorld } from '../scope/world'

type Kind = 'input' | 'output'

export function voiceBar(world: TourWorld): DemoMembers<'VoiceBar'> {
  const { state, voice, deafened, isSpeaking, guarded } = world

  const audioControl = shallowRef<{ kind: Kind; anchor: HTMLElement } | null>(null)
  const inputControl = computed(() => audioControl.value?.kind === 'input')
  const volume = () => (inputControl.value ? world.inputVolume : world.outputVolume)
  const closeAudioControl = guarded(() => void (audioControl.value = null))

  return {
    joined: computed(() => !world.presentation.overview.value),
    speakingLabel: computed(() => (isSpeaking.value ? '我 正在说话' : '')),
    statusLabel: computed(() => (deafened.value ? '耳机已静音' : '语音已连接')),

    audioControl,
    audioPopoverId: `${useId()}-teaching-audio`,
    inputControl,
    controlVolume: computed({
      get: () => volume().value,
      set: (percent) => (volume().value = percent),
    }),
    openAudioControl: guarded(
      (kind: Kind, anchor: HTMLElement) => void (audioControl.value = { kind, anchor }),
    ),
    closeAudioControl,
    scheduleCloseAudioControl: closeAudioControl,
    keepAudioControlOpen() {},
    setAudioPopoverDragging() {},

    micTooltip: computed(() => {
      if (deafened.value) return '打开麦克风（同时取消耳机静音）'
      return state.mic.value ? '关闭麦克风' : '打开麦克风'
    }),
    deafTooltip: computed(() => (deafened.value ? '取消耳机静音' : '耳机静音（同时关闭麦克风）')),
    toggleMic: voice.toggleMic,
    toggleDeaf: voice.setDeaf,
    act: guarded(async (operation: () => unknown) => operation()),
  }
}
