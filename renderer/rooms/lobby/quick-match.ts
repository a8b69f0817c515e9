import type { QuickMatchRoom } from '@vostrala/api/records/rooms'
import { ref, shallowRef, type Ref } from 'vue'
import { api } from '../../core/api'
import { inTime } from '../../core/request'
import { failureText } from '../../ui'

export function useQuickMatch(game: Ref<string>, tags: Ref<string[]>) {
  const matching = ref(false)
  const matchLoading = ref(false)
  const matches = shallowRef<QuickMatchRoom[]>([])
  const matchError = ref('')
  // The dialog can be closed and opened for another game while a batch is on its way.
  let newest = 0

  async function openMatch(): Promise<void> {
    const own = ++newest
    matching.value = true
    matchLoading.value = game.value !== 'all'
    if (!matchLoading.value) {
      matchError.value = '先选一个游戏再匹配'
      matches.value = []
      return
    }
    matchError.value = ''
    try {
      const asked = { game: game.value, tags: tags.value.length ? tags.value : undefined }
      const rooms = await inTime(api.matchRooms(asked))
      if (own === newest) matches.value = rooms
    } catch (error) {
      if (own === newest) matchError.value = failureText(error, '匹配失败')
    }
    if (own === newest) matchLoading.value = false
  }

  return { matching, matchLoading, matches, matchError, openMatch }
}
