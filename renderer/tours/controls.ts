/** Returns the button or link to press: the element itself, or the first one inside it. */
export const controlOf = (element: HTMLElement | undefined): HTMLElement | null | undefined =>
  element?.matches('button, a') ? element : element?.querySelector<HTMLElement>('button, a')

/** Finds an option by its text in the list that the button has opened. */
export function optionOf(button: HTMLElement | null | undefined, text: string): HTMLElement | undefined {
  const list = document.getElementById(button?.getAttribute('aria-controls') ?? '')
  return [...(list?.querySelectorAll<HTMLElement>('[role="option"]') ?? [])].find(
    ({ textContent }) => textContent.trim() === text,
  )
}
