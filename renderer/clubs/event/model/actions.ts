import { ref } from 'vue'
import { failureText } from '../../../ui'

export type PageActions = ReturnType<typeof usePageActions>

/** Runs one action of the page at a time, and keeps the message of its failure. */
export function usePageActions() {
  const busy = ref(false)
  const actionError = ref('')

  /** Returns whether the action has succeeded. False if another action is running. */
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
