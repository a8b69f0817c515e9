import { computed, onScopeDispose, ref, watch } from 'vue'
import { bridge } from '../../../core/bridge'
import { isTeachingEvent } from '../../../teaching'
import {
  gateMode,
  isVoiceKeyCode,
  mouseButtonCode,
  pushToTalkKey,
  pushToTalkSuspended,
  useVoice,
  type VoiceKeyCode,
} from '../../../voice'

const mouseEvents = [
  'pointerdown',
  'mousedown',
  'pointerup',
  'mouseup',
  'contextmenu',
  'click',
  'auxclick',
] as const

/** While a key is recorded, the next key on the button or the next press of the mouse anywhere becomes the talk key. */
export function useTalkKey() {
  const voice = useVoice()
  const keyError = ref('')
  /** The mouse button that has just become the talk key. All events of this press are stopped. */
  let swallowed: number | null = null

  function accept(code: VoiceKeyCode) {
    pushToTalkKey.value = code
    pushToTalkSuspended.value = false
  }

  function recordTalkKey(event: KeyboardEvent) {
    if (!pushToTalkSuspended.value) return
    event.preventDefault()
    event.stopPropagation()
    if (event.repeat) return
    if (event.code === 'Escape') pushToTalkSuspended.value = false
    else if (isVoiceKeyCode(event.code)) accept(event.code)
    else keyError.value = '请选择键盘按键，或鼠标左键、右键、中键、侧键'
  }

  function onMouse(event: MouseEvent) {
    if (isTeachingEvent(event)) return
    const { type, button } = event
    // If the previous press was released outside the window, there was no `click` event to reset `swallowed`.
    if (type === 'pointerdown' && button === swallowed) swallowed = null
    // If another mouse button is already held, a press fires `mousedown`, but no `pointerdown`.
    if ((type === 'pointerdown' || type === 'mousedown') && pushToTalkSuspended.value) {
      const code = mouseButtonCode(button)
      if (code) {
        swallowed = button
        accept(code)
      }
    }
    if (button !== swallowed) return
    event.stopImmediatePropagation()
    // Prevents `mouseup`, at which the side buttons navigate. After a prevented `pointerdown`, it wouldn't be fired.
    if (!type.startsWith('pointer')) event.preventDefault()
    // The reset is delayed, because on Windows `contextmenu` is fired right after the click.
    if (type.endsWith('click')) setTimeout(() => (swallowed = null))
  }

  async function authorizeVoiceKey() {
    keyError.value = ''
    try {
      await bridge().voiceKey.requestAccess()
    } catch {
      keyError.value = '授权失败，请在系统设置中允许输入监控'
    }
  }

  const listening = new AbortController()
  for (const type of mouseEvents)
    window.addEventListener(type, onMouse, { capture: true, signal: listening.signal })
  watch(gateMode, () => (pushToTalkSuspended.value = false))
  watch([pushToTalkSuspended, () => voice.pushToTalkAvailability], () => (keyError.value = ''))
  onScopeDispose(() => {
    listening.abort()
    pushToTalkSuspended.value = false
  })

  return {
    keyError,
    /** Why the talk key can't be used or changed. Empty if it can. */
    keyControlError: computed(() => {
      if (keyError.value) return keyError.value
      const { pushToTalkAvailability } = voice
      if (pushToTalkAvailability === 'permission-required') return '请先授权输入监控，再测试按键'
      return pushToTalkAvailability === 'unavailable' ? '按键检测暂时不可用，请更新并重启客户端' : ''
    }),
    recordTalkKey,
    authorizeVoiceKey,
  }
}
