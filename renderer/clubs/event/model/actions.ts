import { ref } from 'vue'
import { inTime } from '../../../core/request'
import { failureText } from '../../../ui'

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
      // Until then the page still offers what has just been done.
      await inTime(shown()).catch(() => {})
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
