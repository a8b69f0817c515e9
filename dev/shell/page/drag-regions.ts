/** Of regions that overlap, the shell takes the last one in the document, whichever lies on top. */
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

/** Where a window without a frame is dragged, the system keeps the mouse for itself, and the page hears nothing. */
export function watchDragRegions() {
  let isKept = false
  const keep = (event: MouseEvent) => {
    if (!event.isTrusted) return
    // A press goes on where it began, wherever the mouse is by then.
    if (event.type === 'pointerdown') isKept = isInDragRegion(event)
    // A click without a press comes from the keyboard.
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
