const MAX_WIDTH = 380
/** The distance to the anchor and to the edges of the window, in px. */
const GAP = 8
/** In px. If there is this much space above the button, the panel opens there, even if its content has to scroll. */
const ENOUGH_HEIGHT = 320

/** Places the sticker panel at the right edge of its button, above it if there is space, and inside the window. */
export function placeStickerPanel(
  anchor: { top: number; bottom: number; right: number },
  view: { width: number; height: number },
  contentHeight: number,
) {
  const width = Math.min(MAX_WIDTH, view.width - 2 * GAP)
  const above = Math.max(0, anchor.top - 2 * GAP)
  const below = Math.max(0, view.height - anchor.bottom - 2 * GAP)
  const upward = above >= Math.min(contentHeight, ENOUGH_HEIGHT) || above >= below
  const maxHeight = upward ? above : below
  const height = Math.min(contentHeight, maxHeight)
  const top = upward ? anchor.top - GAP - height : anchor.bottom + GAP
  return {
    width,
    maxHeight,
    left: Math.max(GAP, Math.min(anchor.right - width, view.width - width - GAP)),
    top: Math.max(GAP, Math.min(top, view.height - height - GAP)),
  }
}
