import { secretPlaceClass } from '@vostrala/stats'
import { flushPromises } from '@vue/test-utils'
import { vi } from 'vitest'

// For tests: what a user reads and does. On the whole document, because dialogs stand beside the page in it.

export const text = () => document.body.textContent ?? ''

/** What the session recorder gets to see. */
export function recorded() {
  const copy = document.body.cloneNode(true) as HTMLElement
  for (const place of copy.querySelectorAll(`.${secretPlaceClass}`)) place.remove()
  return copy.innerHTML
}

/** Until what was started has come to rest, the views that load on demand included. */
export async function settle() {
  await flushPromises()
  await vi.dynamicImportSettled()
  await flushPromises()
}

/** Takes the last control with this name: those of a dialog come after those of the page. */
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
