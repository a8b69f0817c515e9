import { shallowReactive, type ObjectDirective } from 'vue'

const SHOW_MS = 400
const HIDE_MS = 160
/** A tooltip that follows another this soon opens at once: the user is reading along a row of buttons. */
const WARM_MS = 300
export const TOOLTIP_ID = 'app-tooltip'
const ANCHOR_NAME = '--app-tooltip-anchor'

export const appTooltipState = shallowReactive({ text: '', open: false, anchor: null as HTMLElement | null })

let showTimer: ReturnType<typeof setTimeout> | undefined
let hideTimer: ReturnType<typeof setTimeout> | undefined
/** The element whose tooltip is about to open. */
let pending: HTMLElement | null = null
let lastHidden = 0

/** The anchor's own `aria-describedby`, which it gets back when its tooltip closes. */
let description: string | null = null

function cancelShow() {
  clearTimeout(showTimer)
  pending = null
}

function close() {
  const { anchor } = appTooltipState
  if (anchor) {
    anchor.style.removeProperty('anchor-name')
    if (anchor.getAttribute('aria-describedby') === TOOLTIP_ID) {
      if (description === null) anchor.removeAttribute('aria-describedby')
      else anchor.setAttribute('aria-describedby', description)
    }
  }
  appTooltipState.anchor = null
  appTooltipState.open = false
}

function open(anchor: HTMLElement, text: string) {
  cancelShow()
  clearTimeout(hideTimer)
  close()
  description = anchor.getAttribute('aria-describedby')
  anchor.style.setProperty('anchor-name', ANCHOR_NAME)
  // A screen reader would read the name twice if the tooltip only repeats it.
  if (text !== anchor.ariaLabel) anchor.setAttribute('aria-describedby', TOOLTIP_ID)
  Object.assign(appTooltipState, { anchor, text, open: true })
}

function hide() {
  clearTimeout(hideTimer)
  lastHidden = Date.now()
  close()
}

function showTooltip(anchor: HTMLElement, text: string, immediate = false) {
  if (!text) return
  cancelShow()
  clearTimeout(hideTimer)
  if (immediate || Date.now() - lastHidden < WARM_MS) return open(anchor, text)
  pending = anchor
  showTimer = setTimeout(() => open(anchor, text), SHOW_MS)
}

/** Hides the tooltip soon. Does nothing for an element that has neither an open tooltip nor one about to open. */
function scheduleTooltipHide(anchor?: HTMLElement) {
  if (anchor && appTooltipState.anchor && anchor !== appTooltipState.anchor && anchor !== pending) return
  cancelShow()
  clearTimeout(hideTimer)
  if (appTooltipState.open) hideTimer = setTimeout(hide, HIDE_MS)
}

export function hideTooltipNow() {
  cancelShow()
  if (appTooltipState.open) hide()
}

const texts = new WeakMap<HTMLElement, string>()

function onPointerEnter(event: PointerEvent) {
  const element = event.currentTarget as HTMLElement
  if (event.pointerType !== 'touch') showTooltip(element, texts.get(element) ?? '')
}

function onFocus(event: FocusEvent) {
  const element = event.currentTarget as HTMLElement
  if (element.matches(':focus-visible')) showTooltip(element, texts.get(element) ?? '', true)
}

const onLeave = (event: Event) => scheduleTooltipHide(event.currentTarget as HTMLElement)

/** `v-tooltip="text"`: a tooltip on hover and keyboard focus; an empty text shows none. */
export const tooltip: ObjectDirective<HTMLElement, string | undefined> = {
  mounted(element, { value }) {
    if (value) texts.set(element, value)
    element.addEventListener('pointerenter', onPointerEnter)
    element.addEventListener('pointerleave', onLeave)
    element.addEventListener('focus', onFocus)
    element.addEventListener('blur', onLeave)
    element.addEventListener('click', hideTooltipNow)
  },
  updated(element, { value, oldValue }) {
    if (value) texts.set(element, value)
    else texts.delete(element)
    if (value && value !== oldValue && element === appTooltipState.anchor) showTooltip(element, value, true)
  },
  beforeUnmount(element) {
    element.removeEventListener('pointerenter', onPointerEnter)
    element.removeEventListener('pointerleave', onLeave)
    element.removeEventListener('focus', onFocus)
    element.removeEventListener('blur', onLeave)
    element.removeEventListener('click', hideTooltipNow)
    texts.delete(element)
    // Without its anchor an open tooltip would jump to the window's corner.
    if (element === appTooltipState.anchor) hide()
    else scheduleTooltipHide(element)
  },
}

declare module 'vue' {
  interface GlobalDirectives {
    vTooltip: typeof tooltip
  }
}
