/** Whether the mouse can drag the window here. Where regions overlap, the shell takes the last one in the document. */
function isInDragRegion({ clientX: x, clientY: y }: MouseEvent) {
  let found = false
  for (const element of document.querySelectorAll('*')) {
    const { left, right, top, bottom } = element.getBoundingClientRect()
    if (x < left || x >= right || y < top || y >= bottom) continue
    const style = getComputedStyle(element)
    const region = style.getPropertyValue('-webkit-app-region')
    if (style.visibility === 'visible' && region !== 'none') found = region === 'drag'
  }
  return found
}

/** Hides mouse events in drag regions from the page, as the system does for a window without a frame. */
export function watchDragRegions() {
  let isKept = false
  const keep = (event: MouseEvent) => {
    if (!event.isTrusted) return
    // The place of the press decides about all events up to its end, even if the mouse leaves the region.
    if (event.type === 'pointerdown') isKept = isInDragRegion(event)
    // A click with `detail` 0 comes from the keyboard, so the page must get it.
    if (!isKept || (event.detail === 0 && event.type === 'click')) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const names = [
    'pointerdown',
    'mousedown',
    'pointerup',
    'mouseup',
    'click',
    'dblclick',
    'auxclick',
    'contextmenu',
  ]
  for (const name of names) addEventListener(name as 'click', keep, true)
}
