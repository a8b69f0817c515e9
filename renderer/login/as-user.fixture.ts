import { secretPlaceClass } from '@vostrala/stats'
import { flushPromises } from '@vue/test-utils'
import { vi } from 'vitest'

// For tests: reads and uses the page as a user does. Searches the whole document, because dialogs lie beside the page.

export const text = () => document.body.textContent ?? ''

/** Returns the part of the page that the session recorder can see. */
export function recorded() {
  const copy = document.body.cloneNode(true) as HTMLElement
  for (const place of copy.querySelectorAll(`.${secretPlaceClass}`)) place.remove()
  return copy.innerHTML
}

/** Waits until everything that was started has finished, including views that are loaded on demand. */
export async function settle() {
  await flushPromises()
  await vi.dynamicImportSettled()
  await flushPromises()
}

/** Returns the last control with this name, because the controls of a dialog come after those of the page. */
export function control(name: string) {
  const found = [...document.querySelectorAll<HTMLButtonElement>('button, label')].findLast(
    (element) => element.textContent?.trim() === name || element.getAttribute('aria-label') === name,
  )
  if (!found) throw new Error(`Nothing is called "${name}" in: ${text()}`)
  return found
}

export async function press(name: string) {
  control(name).click()
  await settle()
}

export function field(label: string) {
  const { htmlFor } = [...document.querySelectorAll('label')].findLast(
    (element) => element.textContent?.trim() === label,
  )!
  return document.getElementById(htmlFor) as HTMLInputElement
}

export async function fill(label: string, value: string) {
  const input = field(label)
  input.value = value
  input.dispatchEvent(new Event('input', { bubbles: true }))
  await flushPromises()
}
