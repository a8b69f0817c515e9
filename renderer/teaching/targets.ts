import type { ObjectDirective } from 'vue'
import { useTeachingScope } from './scope'

const targets = new Map<HTMLElement, string>()

function register(element: HTMLElement, name: string | null | undefined) {
  if ((targets.get(element) ?? '') === (name ?? '')) return
  targets.delete(element)
  if (name) targets.set(element, name)
}

/**
 * Called in the setup of a view: `const vTarget = vRoomTeaching()`. The returned directive marks the elements at which
 * a tour points: `v-target="'mic-button'"`. Outside a tour it does nothing.
 */
export function vRoomTeaching(): ObjectDirective<HTMLElement, string | null | undefined> {
  const scope = useTeachingScope()
  if (!scope) return {}
  return {
    mounted(element, { value }) {
      element.dataset.roomTeaching = scope.id
      register(element, value)
    },
    updated: (element, { value }) => register(element, value),
    unmounted: (element) => register(element, null),
  }
}

const isShown = (element: HTMLElement) =>
  element.isConnected &&
  element.getClientRects().length > 0 &&
  getComputedStyle(element).visibility !== 'hidden'

/** Returns the visible targets with these names, in the order of `names`, then in the order of registration. */
export function findTeachingElements(names: string[], scopeId?: string): HTMLElement[] {
  return names.flatMap((name) =>
    [...targets]
      .filter(([element, own]) => own === name && (!scopeId || element.dataset.roomTeaching === scopeId))
      .map(([element]) => element)
      .filter(isShown),
  )
}
