const CLIPS = /auto|scroll|hidden|clip/

/** Returns the part of the element that isn't scrolled out of sight. The rest may lie under the coach's card. */
export function shownBox(element: Element): DOMRect {
  let { left, top, right, bottom } = element.getBoundingClientRect()
  let style = getComputedStyle(element)
  // Menus and dialogs are `fixed`, so the panes around them don't cut them off.
  for (let pane = element.parentElement; pane && style.position !== 'fixed'; pane = pane.parentElement) {
    style = getComputedStyle(pane)
    if (pane === document.body || !CLIPS.test(style.overflowY)) continue
    const edge = pane.getBoundingClientRect()
    // A scrolled page lies partly under the title bar. `scroll-padding-top` holds the height of that part.
    const covered = pane.scrollTop > 0 ? parseFloat(style.scrollPaddingTop) || 0 : 0
    left = Math.max(left, edge.left)
    top = Math.max(top, edge.top + covered)
    right = Math.min(right, edge.right)
    bottom = Math.min(bottom, edge.bottom)
  }
  return new DOMRect(left, top, Math.max(0, right - left), Math.max(0, bottom - top))
}
