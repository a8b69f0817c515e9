import type { RoomSummary } from '@vostrala/api/records/rooms'
import { onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import { api } from '../../core/api'
import { inTime } from '../../core/request'

/** Room codes leave out what can be misread: I, O, 0 and 1. */
const lobbyRoomCodePattern = /^[A-HJ-NP-Z2-9]{6}$/i

const TYPING_PAUSE_MS = 300

/** Finds the room behind a keyword that looks like a room code, on whichever page or in whichever game it is. */
export function useCodeLookup(keyword: Ref<string>) {
  const codeMatches = shallowRef<RoomSummary[] | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  let generation = 0

  function cancel() {
    clearTimeout(timer)
    generation += 1
  }

  async function lookUp(): Promise<void> {
    cancel()
    const own = generation
    const typed = keyword.value.trim()
    if (!lobbyRoomCodePattern.test(typed)) return
    const code = typed.toUpperCase()
    const reply = await inTime(api.listRooms({ code })).catch(() => null)
    if (reply && own === generation)
      codeMatches.value = (reply.items ?? []).filter((room) => room.code.toUpperCase() === code)
  }

  watch(
    keyword,
    () => {
      cancel()
      codeMatches.value = null
      timer = setTimeout(lookUp, TYPING_PAUSE_MS)
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(cancel)

  return { codeMatches, lookUp }
}
