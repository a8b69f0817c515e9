import type { Questions } from './messages'
import { bridgeWorld } from './messages'
import { guardPermissions } from './permissions'
import { createWire } from './wire'

// Runs before the page's scripts. The bridge script sends an element, whose events connect the bridge to the page.
addEventListener(
  bridgeWorld,
  (event) => {
    event.stopImmediatePropagation()
    const wire = createWire((event as MouseEvent).relatedTarget as Element, 'to-page', 'to-bridge')
    wire.serve((key, api) => {
      if (Object.hasOwn(window, key as string)) {
        throw new Error('Cannot bind an API on top of an existing property on the window object')
      }
      Object.defineProperty(window, key as string, { value: frozen(api), enumerable: true })
    })
    guardPermissions(
      wire.first as <Q extends keyof Questions>(
        question: Q,
        ...args: Parameters<Questions[Q]>
      ) => Promise<ReturnType<Questions[Q]>>,
    )
  },
  { once: true, capture: true },
)

// The main process refuses every window that a page opens. As in the shell, the page gets null.
const open = window.open.bind(window)
window.open = (...args) => {
  open(...args)
  return null
}

function frozen(api: unknown): unknown {
  if (typeof api === 'object' && api !== null) for (const member of Object.values(api)) frozen(member)
  return Object.freeze(api)
}
