import { onScopeDispose, ref, shallowRef } from 'vue'
import { failureText } from '../../ui'

/** Runs the user's actions on the help page. The message of the last failure is shown above all tabs. */
export function useOperations() {
  const failure = ref('')
  const fail = (error: unknown) => (failure.value = failureText(error, '操作失败'))

  async function attempt(work: () => Promise<unknown>) {
    failure.value = ''
    await work().catch(fail)
  }

  /** Loads the entry that was pressed last and then shows it, unless the user has left the page meanwhile. */
  function useOpening<Id extends string | number>(
    load: (id: Id) => Promise<unknown>,
    show: (id: Id) => void,
  ) {
    const opening = shallowRef<Id | null>(null)
    onScopeDispose(() => (opening.value = null))

    async function open(id: Id) {
      if (opening.value === id) return
      opening.value = id
      failure.value = ''
      try {
        await load(id)
        if (opening.value === id) show(id)
      } catch (error) {
        if (opening.value === id) fail(error)
      }
      if (opening.value === id) opening.value = null
    }
    return { opening, open }
  }

  return { failure, attempt, useOpening }
}

export type Operations = ReturnType<typeof useOperations>
