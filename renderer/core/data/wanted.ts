import { watch } from 'vue'
import type { AccountKey } from './resource-names'

interface View {
  /** Whether the view wants the entry to be kept fresh. */
  wants: () => boolean
  /** The view uses the entry's data but doesn't show it on screen. */
  quiet: boolean
}

/** The views that use each cache entry, by the entry's key. */
const views = new Map<string, Set<View>>()

/** Registers that the calling view uses an entry, until the view is gone. */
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

/** Whether the user may be looking at the entry's data. */
export function isOnScreen(key: readonly unknown[]): boolean {
  const sharing = views.get(key.join('/'))
  return !sharing || [...sharing].some(({ quiet }) => !quiet)
}
