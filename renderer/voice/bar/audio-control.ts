import { computed, onScopeDispose, shallowRef, useId } from 'vue'
import { inputVolume, outputVolume } from '../preferences/settings'

/** The delay before the popover closes. It lets the pointer move from the button to the popover. */
const CLOSE_MS = 160

type Kind = 'input' | 'output'

/** The state of the volume popover, which opens at the microphone button and at the headphone button. */
export function useAudioControl() {
  const audioControl = shallowRef<{ kind: Kind; anchor: HTMLElement } | null>(null)
  let closeTimer: ReturnType<typeof setTimeout> | undefined
  let isDragging = false

  const inputControl = computed(() => audioControl.value?.kind === 'input')
  const volume = () => (inputControl.value ? inputVolume : outputVolume)
  const controlVolume = computed({
    get: () => volume().value,
    set: (percent) => (volume().value = percent),
  })

  const keepAudioControlOpen = () => clearTimeout(closeTimer)

  function openAudioControl(kind: Kind, anchor: HTMLElement) {
    keepAudioControlOpen()
    // If the pointer reaches the other button during a drag, the slider must not switch to the other volume.
    if (!isDragging) audioControl.value = { kind, anchor }
  }

  function closeAudioControl() {
    keepAudioControlOpen()
    isDragging = false
    audioControl.value = null
  }

  function scheduleCloseAudioControl() {
    keepAudioControlOpen()
    if (!isDragging) closeTimer = setTimeout(closeAudioControl, CLOSE_MS)
  }

  function setAudioPopoverDragging(dragging: boolean) {
    isDragging = dragging
    if (dragging) keepAudioControlOpen()
  }

  onScopeDispose(keepAudioControlOpen)

  return {
    audioControl,
    audioPopoverId: `${useId()}-voice-audio`,
    inputControl,
    controlVolume,
    openAudioControl,
    keepAudioControlOpen,
    scheduleCloseAudioControl,
    closeAudioControl,
    setAudioPopoverDragging,
  }
}
