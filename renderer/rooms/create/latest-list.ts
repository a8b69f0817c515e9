import { shallowReactive } from 'vue'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'

/** A list that follows a choice in the form: only the newest request counts, however the answers overtake each other. */
export function useLatestList<Item>(otherwise: string) {
  const list = shallowReactive({ items: [] as Item[], loading: false, error: '', load, refresh, clear })
  const latest = useLatest()

  function clear() {
    latest.end()
    Object.assign(list, { items: [], loading: false, error: '' })
  }

  /** `settled` runs in the step in which the list changes, so that nobody sees the new list with the old choice. */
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

  /** For what comes unasked, in the midst of the user's choices: they stay until the new list is there, or if it fails. */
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
