import type { RoomSummary } from '@vostrala/api/records/rooms'
import { onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'

/** Room codes leave out what can be misread: I, O, 0 and 1. */
const lobbyRoomCodePattern = /^[A-HJ-NP-Z2-9]{6}$/i

const TYPING_PAUSE_MS = 300

/** Finds the room behind a keyword that looks like a room code, on whichever page or in whichever game it is. */
export function useCodeLookup(keyword: Ref<string>) {
  const codeMatches = shallowRef<RoomSummary[] | null>(null)
  const latest = useLatest()
  let timer: ReturnType<typeof setTimeout> | undefined

  async function lookUp(): Promise<void> {
    clearTimeout(timer)
    const run = latest.begin()
    const typed = keyword.value.trim()
    if (!lobbyRoomCodePattern.test(typed)) return
    const code = typed.toUpperCase()
    const reply = await api.listRooms({ code }).catch(() => null)
    if (reply && !run.aborted)
      codeMatches.value = reply.items.filter((room) => room.code.toUpperCase() === code)
  }

  watch(
    keyword,
    () => {
      clearTimeout(timer)
      latest.end()
      codeMatches.value = null
      timer = setTimeout(lookUp, TYPING_PAUSE_MS)
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => clearTimeout(timer))

  return { codeMatches, lookUp }
}
