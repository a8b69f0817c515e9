const release = ({ currentTarget }: Event) => (currentTarget as Element).removeAttribute('tabindex')

/**
 * Called when the focused control may be gone with its page or dialog. The focus then goes to the start of `region`.
 * Without this, Tab would begin at the window's own buttons, and a screen reader would say nothing.
 */
export function keepFocusIn(region = document.querySelector<HTMLElement>('main')): void {
  const focused = document.activeElement
  // A closed dialog that can't return the focus keeps it for a moment. The focus then counts as lost, too.
  const isLost = focused === document.body || focused?.closest('dialog:not([open])')
  if (!region || !isLost) return
  if (!region.hasAttribute('tabindex')) {
    region.tabIndex = -1
    // The `tabindex` must be removed again, because each click on the region's text would otherwise focus the region.
    // Tab would then begin at the region's start instead of at the click, and keys wouldn't scroll what was clicked.
    for (const end of ['blur', 'pointerdown'])
      region.addEventListener(end, release, { once: true, capture: true })
  }
  region.focus({ preventScroll: true })
}
