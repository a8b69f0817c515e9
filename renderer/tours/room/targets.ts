import { findTeachingElements } from '../../teaching'

export type RoomTargets = ReturnType<typeof findRoomTargets>

/** The elements of one scene by the names that its views give them; each call looks anew. */
export function findRoomTargets(scopeId: string) {
  const all = (...names: string[]) => findTeachingElements(names, scopeId)

  function button(name: string): HTMLElement | null {
    const element = all(name).at(-1)
    return element?.matches('button') ? element : (element?.querySelector('button') ?? null)
  }

  /** An option of the list that the button has opened. */
  function option(name: string, text: string): HTMLElement | undefined {
    const list = document.getElementById(button(name)?.getAttribute('aria-controls') ?? '')
    return [...(list?.querySelectorAll<HTMLElement>('[role="option"]') ?? [])].find(
      ({ textContent }) => textContent.trim() === text,
    )
  }

  return { all, button, option }
}

/** The lists that these elements, or what lies in them, have opened elsewhere in the document. */
export const openedLists = (elements: HTMLElement[]): HTMLElement[] =>
  elements
    .flatMap((element) => [element, ...element.querySelectorAll('[aria-controls]')])
    .flatMap((element) => element.getAttribute('aria-controls')?.split(/\s+/) ?? [])
    .map((id) => document.getElementById(id))
    .filter((element) => element?.getAttribute('role') === 'listbox') as HTMLElement[]
