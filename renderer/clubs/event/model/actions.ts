import { ref } from 'vue'
import { inTime } from '../../../core/request'
import { failureText } from '../../../ui'

const SHOWN_MS = 5000

/** Waits until the page shows what has been done: before that it still offers it. */
export const untilShown = (refreshed: Promise<unknown>): Promise<unknown> =>
  inTime(refreshed, SHOWN_MS).catch(() => {})

export type PageActions = ReturnType<typeof usePageActions>

/** One action of the page at a time, with one place for its failure. */
export function usePageActions() {
  const busy = ref(false)
  const actionError = ref('')

  /** `shown` fetches what the page shows of the outcome. Says whether the action has succeeded. */
  async function run(
    action: () => Promise<unknown>,
    otherwise: string,
    shown: () => Promise<unknown> = () => Promise.resolve(),
  ): Promise<boolean> {
    if (busy.value) return false
    busy.value = true
    actionError.value = ''
    try {
      await inTime(action())
      await untilShown(shown())
      return true
    } catch (failure) {
      actionError.value = failureText(failure, otherwise)
      return false
    } finally {
      busy.value = false
    }
  }

  return { busy, actionError, run }
}
