import { shallowReactive } from 'vue'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'

/** A list that depends on a choice in the form. Only the answer to the newest request is used. */
export function useLatestList<Item>(otherwise: string) {
  const list = shallowReactive({ items: [] as Item[], loading: false, error: '', load, refresh, clear })
  const latest = useLatest()

  function clear() {
    latest.end()
    Object.assign(list, { items: [], loading: false, error: '' })
  }

  /** `settled` corrects the choice in the same step in which the list changes, so that the two always match. */
  async function load(ask: () => Promise<Item[]>, settled: () => void): Promise<void> {
    clear()
    const run = latest.begin()
    list.loading = true
    const outcome = await ask().then(
      (items) => ({ items }),
      (error: unknown) => ({ error: failureText(error, otherwise) }),
    )
    if (run.aborted) return
    Object.assign(list, outcome, { loading: false })
    settled()
  }

  /** Loads the list again in the background. The old list stays until the new one arrives, or if this fails. */
  async function refresh(ask: () => Promise<Item[]>, settled: () => void): Promise<void> {
    if (list.loading || list.error) return load(ask, settled)
    const run = latest.begin()
    const items = await ask().catch(() => null)
    if (run.aborted || !items) return
    list.items = items
    settled()
  }

  return list
}
