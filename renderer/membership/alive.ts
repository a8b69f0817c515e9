import { onScopeDispose } from 'vue'

/** Tells, after a wait, whether the calling component is still there. */
export function useAlive(): () => boolean {
  let alive = true
  onScopeDispose(() => (alive = false))
  return () => alive
}
