import { onScopeDispose } from 'vue'

/** Runs the task whenever the user comes back to the window, until the caller's scope ends. */
export function onWindowFocus(task: () => void): void {
  window.addEventListener('focus', task)
  onScopeDispose(() => window.removeEventListener('focus', task))
}
