import { ref } from 'vue'
import { failureText } from '../../../ui'

export type PageActions = ReturnType<typeof usePageActions>

/** One action of the page at a time, with one place for its failure. */
export function usePageActions() {
  const busy = ref(false)
  const actionError = ref('')

  /** Says whether the action has succeeded. */
  async function run(action: () => Promise<unknown>, otherwise: string): Promise<boolean> {
    if (busy.value) return false
    busy.value = true
    actionError.value = ''
    try {
      await action()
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
