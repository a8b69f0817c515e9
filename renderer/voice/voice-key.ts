import { onScopeDispose, ref, watch } from 'vue'
import type { VoiceKeyState } from '../../bridge'
import { mouseButtonCode } from '../../bridge/records/voice-keys'
import { bridge } from '../core/bridge'
import { useLatest } from '../core/data'
import {
  gateMode,
  isPushToTalk,
  pushToTalkKey,
  pushToTalkPressed,
  pushToTalkSuspended,
  voiceKeyRevision,
} from './preferences/settings'

const watchedKey = () => (isPushToTalk() && !pushToTalkSuspended.value ? pushToTalkKey.value : null)

/** A mouse's side buttons make the browser go back and forward. This prevents it if one of them is the talk key. */
function stayOnPage(event: MouseEvent) {
  if (mouseButtonCode(event.button) === watchedKey()) event.preventDefault()
}

function report(pressed: boolean) {
  pushToTalkPressed.value = pressed
  voiceKeyRevision.value += 1
}

/** Follows the talk key through the main process, which also sees it while a game has the focus. */
export function useVoiceKey() {
  const { voiceKey } = bridge()
  const availability = ref<VoiceKeyState['availability']>('unavailable')
  const latest = useLatest()

  function take(state: VoiceKeyState) {
    if (state.code === null || state.code !== watchedKey()) return
    availability.value = state.availability
    report(state.availability === 'ready' && state.pressed)
  }

  async function configure() {
    const run = latest.begin()
    report(false)
    try {
      const state = await voiceKey.configure(watchedKey())
      if (!run.aborted) take(state)
    } catch {
      if (run.aborted) return
      availability.value = 'unavailable'
      pushToTalkPressed.value = false
    }
  }

  const unsubscribe = voiceKey.onState(take)
  window.addEventListener('mouseup', stayOnPage)
  watch([gateMode, pushToTalkKey, pushToTalkSuspended], configure, { immediate: true, flush: 'sync' })
  onScopeDispose(() => {
    unsubscribe()
    window.removeEventListener('mouseup', stayOnPage)
    pushToTalkPressed.value = false
    voiceKey.configure(null).catch(() => {})
  })

  return { availability }
}
