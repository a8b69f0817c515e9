import type { RoomMatch } from '@vostrala/api/records/rooms'
import { computed, ref, shallowRef } from 'vue'
import { api } from '../../core/api'
import type { RoomPage } from './room-page'
import { useSaving } from './saving'

const matchStatusText: Record<string, string> = { pending: '未开始', live: '进行中', finished: '已结束' }

/** Shows and changes which match of the event is played in this room. */
export function useRoomMatch(page: RoomPage) {
  const currentMatch = computed(() => page.room.value?.current_match ?? null)
  const matches = shallowRef<RoomMatch[]>([])
  const editingMatch = ref(false)
  const matchDraft = ref('')
  const { saving: savingMatch, save } = useSaving(page)

  function optionLabel(match: RoomMatch): string {
    const elsewhere = match.bound_room_id && match.bound_room_id !== page.roomId
    return [
      match.mine ? '★ ' : '',
      api.matchLabel(match),
      match.status === 'live' ? '（进行中）' : '',
      elsewhere ? '（在其他房间）' : '',
    ].join('')
  }
  const matchDraftOptions = computed(() => [
    { value: '', label: '不关联场次' },
    ...matches.value.map((match) => ({ value: String(match.id), label: optionLabel(match) })),
  ])

  const startEditMatch = () =>
    save({
      send: api.listRoomMatches,
      done: (listed) => {
        const unfinished = currentMatch.value?.status === 'finished' ? null : currentMatch.value
        matches.value = listed
        matchDraft.value = String((unfinished ?? listed.find(({ mine }) => mine) ?? listed[0])?.id ?? '')
        editingMatch.value = true
      },
      failed: page.notice.attempt('场次加载失败'),
    })

  const applyMatch = (matchId: number | null) =>
    save({
      send: (id) => api.setRoomMatch(id, matchId),
      done: (detail) => {
        page.showAnswer(detail)
        editingMatch.value = false
      },
      failed: page.notice.attempt('场次切换失败'),
    })

  return {
    currentMatch,
    editingMatch,
    matchDraft,
    matchDraftOptions,
    matchStatusText,
    savingMatch,
    startEditMatch,
    applyMatch,
    roomMatchLabel: api.matchLabel,
  }
}
