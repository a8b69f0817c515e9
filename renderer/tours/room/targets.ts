import { findTeachingElements } from '../../teaching'
import { controlOf, optionOf } from '../controls'

export type RoomTargets = ReturnType<typeof findRoomTargets>

/** The elements of one scene by the names that its views give them; each call looks anew. */
export function findRoomTargets(scopeId: string) {
  const all = (...names: string[]) => findTeachingElements(names, scopeId)
  const button = (name: string) => controlOf(all(name).at(-1))
  const option = (name: string, text: string) => optionOf(button(name), text)
  return { all, button, option }
}

/** The lists that these elements, or what lies in them, have opened elsewhere in the document. */
export const openedLists = (elements: HTMLElement[]): HTMLElement[] =>
  elements
    .flatMap((element) => [element, ...element.querySelectorAll('[aria-controls]')])
    .flatMap((element) => element.getAttribute('aria-controls')?.split(/\s+/) ?? [])
    .map((id) => document.getElementById(id))
    .filter((element) => element?.getAttribute('role') === 'listbox') as HTMLElement[]
