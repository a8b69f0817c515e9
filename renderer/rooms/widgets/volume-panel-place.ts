const MARGIN = 8
const WIDTH = 248

/** Returns the place of the volume panel: above its button if it fits there, otherwise on the side with more space. */
export function placeVolumePanel(
  button: Pick<DOMRect, 'top' | 'right' | 'bottom'>,
  contentHeight: number,
  view: { width: number; height: number },
) {
  const width = Math.min(WIDTH, view.width - 2 * MARGIN)
  const spaceAbove = Math.max(0, button.top - 2 * MARGIN)
  const spaceBelow = Math.max(0, view.height - button.bottom - 2 * MARGIN)
  const above = spaceAbove >= contentHeight || spaceAbove >= spaceBelow
  const maxHeight = above ? spaceAbove : spaceBelow
  const height = Math.min(contentHeight, maxHeight)
  const top = above ? button.top - MARGIN - height : button.bottom + MARGIN
  return {
    width,
    maxHeight,
    left: Math.max(MARGIN, Math.min(button.right - width, view.width - width - MARGIN)),
    top: Math.max(MARGIN, Math.min(top, view.height - height - MARGIN)),
  }
}
