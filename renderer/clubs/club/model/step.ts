import { shallowRef } from 'vue'
import { failureText } from '../../../ui'
import type { ClubPage } from './club-page'

/** An action that runs once at a time. Another club's page finds it free, whatever becomes of the one begun here. */
export function useStep<Mark>(page: ClubPage, idle: Mark) {
  const running = shallowRef(idle)
  let told = ''
  /** What was told as failed has happened after all, or belongs to a club that is no longer shown. */
  function outdate() {
    if (page.channelError.value === told) page.channelError.value = ''
  }
  page.onLeave(() => {
    running.value = idle
    outdate()
  })

  async function run(mark: Mark, otherwise: string, work: (isCurrent: () => boolean) => Promise<unknown>) {
    if (running.value !== idle) return
    const visit = page.visit()
    running.value = mark
    page.channelError.value = ''
    try {
      await work(() => !visit.aborted)
    } catch (failure) {
      if (!visit.aborted) page.channelError.value = told = failureText(failure, otherwise)
    }
    if (!visit.aborted) running.value = idle
  }
  return { running, run, outdate }
}
