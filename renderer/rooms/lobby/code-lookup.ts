import type { RoomSummary } from '@vostrala/api/records/rooms'
import { onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'

/** Room codes don't contain characters that can be misread: I, O, 0 and 1. */
const lobbyRoomCodePattern = /^[A-HJ-NP-Z2-9]{6}$/i

const TYPING_PAUSE_MS = 300

/** If the keyword looks like a room code, finds its room on the server, whatever game and page it is on. */
export function useCodeLookup(keyword: Ref<string>) {
  const codeMatches = shallowRef<RoomSummary[]>([])
  /** True from the moment when the user has typed a code until its room is known. */
  const lookingUp = ref(false)
  const lookUpError = ref('')
  const latest = useLatest()
  let timer: ReturnType<typeof setTimeout> | undefined

  const isCode = () => lobbyRoomCodePattern.test(keyword.value.trim())

  async function lookUp(): Promise<void> {
    clearTimeout(timer)
    const run = latest.begin()
    lookUpError.value = ''
    lookingUp.value = isCode()
    if (!lookingUp.value) return
    const code = keyword.value.trim().toUpperCase()
    try {
      const { items } = await api.listRooms({ code })
      if (!run.aborted) codeMatches.value = items.filter((room) => room.code.toUpperCase() === code)
    } catch (failure) {
      if (!run.aborted) lookUpError.value = failureText(failure, '查找房间失败')
    }
    if (!run.aborted) lookingUp.value = false
  }

  watch(
    keyword,
    () => {
      clearTimeout(timer)
      latest.end()
      codeMatches.value = []
      lookUpError.value = ''
      lookingUp.value = isCode()
      timer = setTimeout(lookUp, TYPING_PAUSE_MS)
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => clearTimeout(timer))

  return { codeMatches, lookingUp, lookUpError, lookUp }
}
