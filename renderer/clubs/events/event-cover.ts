import { ref } from 'vue'

/** True while the events page shows only its poster. The frame then hides everything but the window's buttons. */
export const eventCoverClear = ref(false)
