import type { RoomSummary } from '@vostrala/api/records/rooms'
import { onScopeDispose, ref, shallowRef, watch } from 'vue'

/** If the pointer hasn't moved for this long, the user isn't aiming at a button. */
const REST_MS = 5000

/**
 * While the user aims at a button, each room keeps its place. Rooms come, go and move all the time, so the user could
 * otherwise join the wrong one. When `asked` changes, the new list is shown immediately.
 */
export function useSteadyRooms(rooms: () => readonly RoomSummary[], asked: () => unknown) {
  const shown = shallowRef(rooms())
  const aiming = ref(false)
  let rest: ReturnType<typeof setTimeout> | undefined

  function endAim() {
    clearTimeout(rest)
    aiming.value = false
  }
  function aim({ target }: PointerEvent) {
    clearTimeout(rest)
    // If the pointer isn't on a button, the list may change.
    aiming.value = !!(target as Element).closest('a, button')
    rest = setTimeout(endAim, REST_MS)
  }
  onScopeDispose(endAim)

  watch([rooms, asked, aiming], ([listed, now], [, before]) => {
    if (!aiming.value || now !== before) return void (shown.value = listed)
    const kept = shown.value.map((room) => listed.find(({ id }) => id === room.id) ?? room)
    const come = listed.filter(({ id }) => !kept.some((room) => room.id === id))
    shown.value = [...kept, ...come]
  })

  return { shown, pointer: { pointermove: aim, pointerleave: endAim } }
}
