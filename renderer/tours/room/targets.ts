import { findTeachingElements } from '../../teaching'
import { controlOf, optionOf } from '../controls'

export type RoomTargets = ReturnType<typeof findRoomTargets>

/** Finds the elements of one scene by the names that its views give them. Each call searches again. */
export function findRoomTargets(scopeId: string) {
  const all = (...names: string[]) => findTeachingElements(names, scopeId)
  const button = (name: string) => controlOf(all(name).at(-1))
  const option = (name: string, text: string) => optionOf(button(name), text)
  return { all, button, option }
}

/** Returns the lists that these elements, or elements inside them, have opened elsewhere in the document. */
export const openedLists = (elements: HTMLElement[]): HTMLElement[] =>
  elements
    .flatMap((element) => [element, ...element.querySelectorAll('[aria-controls]')])
    .flatMap((element) => element.getAttribute('aria-controls')?.split(/\s+/) ?? [])
    .map((id) => document.getElementById(id))
    .filter((element) => element?.getAttribute('role') === 'listbox') as HTMLElement[]
