import { onScopeDispose, shallowRef } from 'vue'
import type { Theme } from '../../bridge'

interface Source<Snapshot> {
  snapshot: () => Promise<Snapshot>
  onState: (callback: (snapshot: Snapshot) => void) => () => void
}

/** Sets the page's theme. Without the attribute the page follows the system. */
function applyTheme(theme: Theme) {
  const { dataset } = document.documentElement
  if (theme === 'auto') delete dataset.theme
  else dataset.theme = theme
}

/** Keeps the main process's newest snapshot for the page of a small window, and applies its theme to the page. */
export function useSnapshots<Snapshot extends { revision: number; theme: Theme }>(
  source: Source<Snapshot>,
  logName: string,
) {
  const snapshot = shallowRef<Snapshot | null>(null)

  function take(next: Snapshot) {
    // Drops an older snapshot: the answer to `load` may arrive after a newer snapshot that was pushed.
    if (snapshot.value && snapshot.value.revision > next.revision) return
    snapshot.value = next
    applyTheme(next.theme)
  }
  onScopeDispose(source.onState(take))

  /** Requests the first snapshot. Returns false if there is no answer. */
  async function load(): Promise<boolean> {
    try {
      take(await source.snapshot())
      return true
    } catch (error) {
      console.warn(`[${logName}] 状态同步失败`, error)
      return false
    }
  }

  return { snapshot, load }
}
