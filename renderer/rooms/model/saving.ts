import { ref } from 'vue'
import { inTime } from '../../core/request'
import type { RoomPage } from './room-page'

interface Change<Answer> {
  send: (roomId: number) => Promise<Answer>
  done: (answer: Answer) => unknown
  failed: (failure: unknown) => void
}

/** One change of the room at a time. Its outcome counts only while the page still shows that room. */
export function useSaving(page: RoomPage) {
  const saving = ref(false)

  async function save<Answer>({ send, done, failed }: Change<Answer>) {
    if (saving.value || !page.room.value) return
    const stillHere = page.visit()
    saving.value = true
    try {
      const answer = await inTime(send(page.roomId.value))
      if (stillHere()) await done(answer)
    } catch (failure) {
      if (stillHere()) failed(failure)
    } finally {
      saving.value = false
    }
  }

  return { saving, save }
}
