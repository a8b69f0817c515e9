import { ref } from 'vue'

/** The events page shows its picture alone: the frame steps back, but for the window's own buttons. */
export const eventCoverClear = ref(false)
