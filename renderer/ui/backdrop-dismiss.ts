import type { ObjectDirective } from 'vue'

interface Binding {
  dismiss: () => void
  stop: () => void
}

const bindings = new WeakMap<HTMLElement, Binding>()

/** Returns whether an event hit the backdrop. A dialog also gets its backdrop's events, so their position decides. */
function isOutside(element: HTMLElement, event: MouseEvent) {
  if (event.target !== element) return false
  if (!(element instanceof HTMLDialogElement)) return true
  const { left, right, top, bottom } = element.getBoundingClientRect()
  return event.clientX < left || event.clientX >= right || event.clientY < top || event.clientY >= bottom
}

/**
 * Calls its function when press, release and click of the main button all land outside. A press inside that is
 * dragged out, as when selecting text, closes nothing.
 */
export const backdropDismiss: ObjectDirective<HTMLElement, () => void> = {
  mounted(element, { value }) {
    const controller = new AbortController()
    const options = { capture: true, signal: controller.signal }
    const binding = { dismiss: value, stop: () => controller.abort() }
    bindings.set(element, binding)
    let pressed: number | null = null
    let released = false

    element.addEventListener(
      'pointerdown',
      (event) => {
        released = false
        pressed = event.isPrimary && event.button === 0 && isOutside(element, event) ? event.pointerId : null
      },
      options,
    )
    element.addEventListener(
      'pointerup',
      (event) => {
        released = event.pointerId === pressed && event.button === 0 && isOutside(element, event)
      },
      options,
    )
    element.addEventListener('pointercancel', () => (pressed = null), options)
    element.addEventListener(
      'click',
      (event) => {
        const dismissed = pressed !== null && released && isOutside(element, event)
        pressed = null
        if (dismissed) binding.dismiss()
      },
      options,
    )
  },
  updated(element, { value }) {
    const binding = bindings.get(element)
    if (binding) binding.dismiss = value
  },
  beforeUnmount(element) {
    bindings.get(element)?.stop()
    bindings.delete(element)
  },
}
