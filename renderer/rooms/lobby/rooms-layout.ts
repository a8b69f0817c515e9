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

/** How every list of rooms is drawn. */
export const roomsLayout = ref(storedLayout())

watch(roomsLayout, (layout) => {
  try {
    localStorage.setItem(KEY, layout)
  } catch {
    // The choice then lasts as long as the page.
  }
})
