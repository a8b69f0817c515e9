/*
 * Derives all that the voice bar shows from the voice store, and wraps the user's actions for it.
 * Labels, tooltips and disabled flags are computed from the store, so an action only has to change
 * the store. Errors of an action end as notices in the store. The popover's state comes from
 * `useAudioControl` and is passed on unchanged.
 */
import { computed, nextTick, onMounted, ref, watch } from 'vue'
import { useActiveRoom } from '../../seat'
import { MUTED_BY_HOST_TEXT, NOT_CONNECTED_TEXT } from '../error-text'
import { useVoice } from '../session/store'
import { useAudioControl } from './audio-control'
import { describeSpeakers, statusLabels } from './labels'

export function useVoiceBar(props: { compact?: boolean }) {
  const { activeRoom } = useActiveRoom()
  const voice = useVoice()
  const audio = useAudioControl()
  const deafPending = ref(false)

  const isConnected = computed(() => voice.status === 'connected')
  // `micPending` holds the target, true for on and false for off. Only null means that nothing is
  // pending.
  const isMicBusy = computed(() => voice.micPending !== null)
  const micDisabled = computed(() => isMicBusy.value || !isConnected.value || !voice.canPublish)
  const deafDisabled = computed(() => isMicBusy.value || !isConnected.value || deafPending.value)

  const micPendingLabel = computed(() => {
    if (!isMicBusy.value) return ''
    return voice.micPending ? '正在开启麦克风…' : '正在关闭麦克风…'
  })
  const speakingLabel = computed(() => (isConnected.value ? describeSpeakers(voice.speakers) : ''))
  const statusLabel = computed(() => {
    if (voice.switchingTeams) return '正在切换队伍'
    if (isMicBusy.value) return micPendingLabel.value
    return isConnected.value && voice.deafened ? '耳机已静音' : statusLabels[voice.status]
  })
  const micTooltip = computed(() => {
    if (isMicBusy.value) return micPendingLabel.value
    // This is checked first, because `canPublish` is only up to date while voice is connected.
    if (!isConnected.value) return NOT_CONNECTED_TEXT
    if (!voice.canPublish) return MUTED_BY_HOST_TEXT
    if (voice.deafened) return '打开麦克风（同时取消耳机静音）'
    return voice.micEnabled ? '关闭麦克风' : '打开麦克风'
  })
  const deafTooltip = computed(() => {
    if (!isConnected.value) return '语音连接恢复后可调整耳机静音'
    if (isMicBusy.value) return `耳机静音 · ${micPendingLabel.value}`
    return voice.deafened ? '取消耳机静音' : '耳机静音（同时关闭麦克风）'
  })

  // Catches a synchronous throw as well as a rejection, so it never rejects because of the
  // operation. `toggleDeaf` relies on this to reset `deafPending`.
  async function act(operation: () => unknown) {
    try {
      await operation()
    } catch (error) {
      voice.notify(error)
    }
  }

  async function toggleMic(target: boolean) {
    voice.trace('mic.button.click')
    if (micDisabled.value) return
    // This isn't awaited yet, because the trace after the next tick has to record the pending
    // button while the operation still runs.
    const done = act(() => voice.toggleMic(target))
    await nextTick()
    voice.trace('mic.button.pending.rendered')
    await done
    await nextTick()
    voice.trace('mic.button.settled.rendered')
  }

  async function toggleDeaf(target: boolean) {
    if (deafDisabled.value) return
    deafPending.value = true
    await act(() => voice.setDeaf(target))
    deafPending.value = false
  }

  // The popover holds on to an anchor element, so it is closed when the room or the layout
  // changes.
  watch([() => voice.roomId, () => props.compact], audio.closeAudioControl)
  onMounted(() => voice.trace('voice.panel.ready'))

  return {
    activeRoom,
    joined: computed(() => voice.roomId !== null),
    notices: computed(() => voice.notices),
    voice,
    micPendingLabel,
    speakingLabel,
    statusLabel,
    act,
    ...audio,
    micDisabled,
    deafDisabled,
    deafPending,
    micTooltip,
    deafTooltip,
    toggleMic,
    toggleDeaf,
  }
}
