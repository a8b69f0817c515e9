import { watch } from 'vue'
import type { AccountKey } from './resource-names'

type Wants = () => boolean

/** The views that show each entry of the cache, by its key. */
const views = new Map<string, Set<Wants>>()

/** Notes that the calling view shows an entry, and whether it wants that kept fresh. */
export function showEntry(key: () => AccountKey, wants: Wants): void {
  watch(
    () => key().join('/'),
    (name, _before, onCleanup) => {
      const sharing = views.get(name) ?? new Set()
      views.set(name, sharing.add(wants))
      onCleanup(() => {
        sharing.delete(wants)
        if (sharing.size === 0) views.delete(name)
      })
    },
    { immediate: true, flush: 'sync' },
  )
}

/** Whether any view wants the entry kept fresh; undefined when none shows it. */
export function isWanted(key: readonly unknown[]): boolean | undefined {
  const sharing = views.get(key.join('/'))
  return sharing && [...sharing].some((wants) => wants())
}
