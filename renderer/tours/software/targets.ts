export type SceneTargets = ReturnType<typeof findSceneTargets>

/** What is shown within one scene: its window, its social layer, and the menus and dialogs that these have opened. */
export function findSceneTargets(scopeId: string) {
  const all = (selector: string): HTMLElement[] =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(
      (element) =>
        element.closest(`[data-room-teaching="${scopeId}"]`) &&
        element.checkVisibility({ visibilityProperty: true }),
    )
  const first = (selector: string): HTMLElement | undefined => all(selector)[0]

  function button(selector: string): HTMLElement | null | undefined {
    const element = first(selector)
    return element?.matches('button, a') ? element : element?.querySelector<HTMLElement>('button, a')
  }

  const withText = (selector: string, text: string) =>
    all(selector).find(({ textContent }) => textContent.trim() === text)

  /** An option of the list that the button has opened. */
  function option(selector: string, text: string): HTMLElement | undefined {
    const list = button(selector)?.getAttribute('aria-controls')
    return list ? withText(`[id="${list}"] [role="option"]`, text) : undefined
  }

  const opened = (): HTMLElement[] =>
    all('button[aria-controls]')
      .map((opener) => document.getElementById(opener.getAttribute('aria-controls')!))
      .filter((element) => element !== null)

  return { all, first, button, withText, option, opened }
}
