import { ref, watch } from 'vue'

export type RoomsLayout = 'cards' | 'list'

const KEY = 'vostrala.rooms.layout'

function storedLayout(): RoomsLayout {
  try {
    return localStorage.getItem(KEY) === 'list' ? 'list' : 'cards'
  } catch {
    return 'cards'
  }
}

/** The layout of all lists of rooms. */
export const roomsLayout = ref(storedLayout())

watch(roomsLayout, (layout) => {
  try {
    localStorage.setItem(KEY, layout)
  } catch {
    // If the choice can't be stored, it lasts until the page closes.
  }
})
