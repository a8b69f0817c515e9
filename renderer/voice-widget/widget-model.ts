/*
 * Turns the snapshots from the bridge into the rows and the text that the voice widget shows.
 * Until a snapshot reports a ready source there are no rows, and the empty text says either that
 * voice is syncing or that it is unavailable. A timer or a load without an answer sets the second,
 * and the next snapshot clears it.
 */
import { avatarSource } from '@vostrala/api/avatar-source'
import { computed, onScopeDispose, reactive, ref, watchEffect } from 'vue'
import type { VoiceWidgetBridge } from '../../bridge/voice-widget'
import { useSnapshots } from '../core/snapshots'

const PATIENCE_MS = 5_000

export function useVoiceWidgetModel(bridge: VoiceWidgetBridge) {
  const { snapshot: state, load } = useSnapshots(bridge, 'voice-widget')
  const unavailable = ref(false)
  const giveUp = () => (unavailable.value = !state.value?.sourceReady)
  const patience = setTimeout(giveUp, PATIENCE_MS)
  onScopeDispose(() => clearTimeout(patience))
  // A load without an answer ends the wait at once. After an answer, the timer still checks that
  // the source is ready.
  void load().then((answered) => answered || giveUp())

  watchEffect(() => {
    if (!state.value) return
    unavailable.value = false
    document.documentElement.toggleAttribute('data-transparent', state.value.transparent)
  })

  /** The addresses that failed to load. Rows can't remember them, because the row of a silent person may disappear. */
  const brokenAvatars = reactive(new Set<string>())
  // Before the first snapshot, and for a key without a tone, this gives `light`.
  const toneOf = (key: string) => state.value?.textTones[key] ?? 'light'

  const rows = computed(() => {
    if (!state.value?.sourceReady) return []
    const { people, hideWhenSilent } = state.value
    return people
      .filter(({ speaking }) => speaking || !hideWhenSilent)
      .map((person) => {
        const avatar = avatarSource(person.avatarUrl)
        return {
          ...person,
          avatar: brokenAvatars.has(avatar) ? '' : avatar,
          tone: toneOf(`${person.userId}`),
        }
      })
  })

  const emptyText = computed(() => {
    if (!state.value?.sourceReady) return unavailable.value ? '语音状态不可用' : '正在同步语音状态'
    return state.value.connected ? '当前无人说话' : '未连接语音'
  })

  return { state, rows, emptyText, emptyTone: computed(() => toneOf('empty')), brokenAvatars }
}
