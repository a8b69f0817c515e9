import { ref } from 'vue'
import type { RoomPage } from './room-page'

interface Change<Answer> {
  send: (roomId: number) => Promise<Answer>
  done: (answer: Answer) => unknown
  failed: (failure: unknown) => void
}

/** Sends one change of the room at a time. After the page has been left, its result is ignored. */
export function useSaving(page: RoomPage) {
  const saving = ref(false)

  async function save<Answer>({ send, done, failed }: Change<Answer>) {
    if (saving.value || !page.room.value) return
    saving.value = true
    try {
      const answer = await send(page.roomId)
      if (!page.shown.aborted) await done(answer)
    } catch (failure) {
      if (!page.shown.aborted) failed(failure)
    } finally {
      saving.value = false
    }
  }

  return { saving, save }
}
