import { onScopeDispose, shallowReactive } from 'vue'
import { inTime } from '../../core/request'
import { failureText } from '../../ui'

/** A list that follows a choice in the form: only the newest request counts, however the answers overtake each other. */
export function useLatestList<Item>(otherwise: string) {
  const list = shallowReactive({ items: [] as Item[], loading: false, error: '', load, clear })
  let newest = 0
  onScopeDispose(() => (newest += 1))

  function clear() {
    newest += 1
    Object.assign(list, { items: [], loading: false, error: '' })
  }

  /** `settled` runs in the step in which the list changes, so that nobody sees the new list with the old choice. */
  async function load(ask: () => Promise<Item[]>, settled: () => void): Promise<void> {
    clear()
    const own = newest
    list.loading = true
    const outcome = await inTime(ask()).then(
      (items) => ({ items }),
      (error: unknown) => ({ error: failureText(error, otherwise) }),
    )
    if (own !== newest) return
    Object.assign(list, outcome, { loading: false })
    settled()
  }

  return list
}
