import { watch } from 'vue'
import type { AccountKey } from './resource-names'

interface View {
  /** Whether it wants the entry kept fresh. */
  wants: () => boolean
  /** It uses what the entry says, but has none of it on screen. */
  quiet: boolean
}

/** The views that use each entry of the cache, by its key. */
const views = new Map<string, Set<View>>()

/** Notes that the calling view uses an entry, for as long as it lives. */
export function noteView(key: () => AccountKey, view: View): void {
  watch(
    () => key().join('/'),
    (name, _before, onCleanup) => {
      const sharing = views.get(name) ?? new Set()
      views.set(name, sharing.add(view))
      onCleanup(() => {
        sharing.delete(view)
        if (sharing.size === 0) views.delete(name)
      })
    },
    { immediate: true, flush: 'sync' },
  )
}

/** Whether any view wants the entry kept fresh; undefined when none uses it. */
export function isWanted(key: readonly unknown[]): boolean | undefined {
  const sharing = views.get(key.join('/'))
  return sharing && [...sharing].some(({ wants }) => wants())
}

/** Whether the user may be looking at what the entry holds. */
export function isOnScreen(key: readonly unknown[]): boolean {
  const sharing = views.get(key.join('/'))
  return !sharing || [...sharing].some(({ quiet }) => !quiet)
}
