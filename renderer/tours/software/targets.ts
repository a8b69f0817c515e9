/*
 * Looks up elements for the pointer and the highlights of one scene. The lookups start from `all`,
 * which leaves out hidden elements and other scenes, and search the document again on each call,
 * so nothing outdated is kept.
 */
import { controlOf, optionOf } from '../controls'

export type SceneTargets = ReturnType<typeof findSceneTargets>

/** Finds visible elements of one scene: its window, its social layer, and the menus and dialogs opened from there. */
export function findSceneTargets(scopeId: string) {
  const all = (selector: string): HTMLElement[] =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(
      (element) =>
        element.closest(`[data-room-teaching="${scopeId}"]`) &&
        element.checkVisibility({ visibilityProperty: true }),
    )
  const first = (selector: string): HTMLElement | undefined => all(selector)[0]
  const button = (selector: string) => controlOf(first(selector))
  // Finds the control first and then looks for the option that belongs to it.
  const option = (selector: string, text: string) => optionOf(button(selector), text)
  const withText = (selector: string, text: string) =>
    all(selector).find(({ textContent }) => textContent.trim() === text)

  // An opener names its panel by id. While that panel isn't in the page, the lookup gives null,
  // which is dropped.
  const opened = (): HTMLElement[] =>
    all('button[aria-controls]')
      .map((opener) => document.getElementById(opener.getAttribute('aria-controls')!))
      .filter((element) => element !== null)

  return { all, first, button, withText, option, opened }
}
