import { shallowRef } from 'vue'
import { failureText } from '../../../ui'
import type { ClubPage } from './club-page'

/** An action that can't run twice at once. At another club, it can start even if the previous run hasn't ended. */
export function useStep<Mark>(page: ClubPage, idle: Mark) {
  const running = shallowRef(idle)
  let told = ''
  /** Removes the message of the last failure: the action has succeeded after all, or another club is shown. */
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
