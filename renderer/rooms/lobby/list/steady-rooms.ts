import type { RoomSummary } from '@vostrala/api/records/rooms'
import { onScopeDispose, ref, shallowRef, watch } from 'vue'

/** A pointer that rests for so long aims at nothing. */
const REST_MS = 5000

/**
 * Rooms come, go and change places all the time. While the user aims at a button, each keeps its place, lest they join
 * the one that has moved under their pointer. What they have asked for themselves, `asked`, is shown at once.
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
    // Whoever only looks on sees the list as it is.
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
