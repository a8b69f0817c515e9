import type { QuickMatchRoom } from '@vostrala/api/records/rooms'
import { ref, shallowRef, type Ref } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'

export function useQuickMatch(game: Ref<string>, tags: Ref<string[]>) {
  const matching = ref(false)
  const matchLoading = ref(false)
  const matches = shallowRef<QuickMatchRoom[]>([])
  const matchError = ref('')
  // Drops earlier answers: the user may have closed the dialog and opened it for another game.
  const latest = useLatest()
  let matchedFor = ''

  async function openMatch(): Promise<void> {
    const run = latest.begin()
    matching.value = true
    matchLoading.value = game.value !== 'all'
    if (!matchLoading.value) {
      matchError.value = '先选一个游戏再匹配'
      matches.value = []
      return
    }
    matchError.value = ''
    const asked = { game: game.value, tags: tags.value.length ? tags.value : undefined }
    // The previous rooms stay until the answer arrives, unless they belong to another game or other tags.
    if (matchedFor !== JSON.stringify(asked)) matches.value = []
    matchedFor = JSON.stringify(asked)
    try {
      const rooms = await api.matchRooms(asked)
      if (!run.aborted) matches.value = rooms
    } catch (error) {
      if (!run.aborted) matchError.value = failureText(error, '匹配失败')
    }
    if (!run.aborted) matchLoading.value = false
  }

  return { matching, matchLoading, matches, matchError, openMatch }
}
