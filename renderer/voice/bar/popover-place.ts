/**
 * Calculates where the volume popover stands, from plain numbers and without touching the DOM. The
 * size is settled first, then the place next to the anchor, and at last both coordinates are
 * pushed inside the window's margin.
 */
const GAP = 6
const MARGIN = 8
const WIDTH = { horizontal: 196, vertical: 48 }

interface Surroundings {
  anchor: Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>
  viewport: { width: number; height: number }
  contentHeight: number
  horizontal: boolean
}

/**
 * If the room is too small for the size, the outer `max` wins and the start stays at the margin.
 */
const within = (start: number, size: number, room: number) =>
  Math.max(MARGIN, Math.min(start, room - size - MARGIN))

/** Returns a place inside the window: beside the anchor for a horizontal slider, else above or below the anchor. */
export function placePopover({ anchor, viewport, contentHeight, horizontal }: Surroundings) {
  const width = Math.min(horizontal ? WIDTH.horizontal : WIDTH.vertical, viewport.width - 2 * MARGIN)
  const spaceAbove = Math.max(0, anchor.top - GAP - MARGIN)
  const spaceBelow = Math.max(0, viewport.height - anchor.bottom - GAP - MARGIN)
  const isAbove = spaceAbove >= contentHeight || spaceAbove >= spaceBelow
  const maxHeight = horizontal ? viewport.height - 2 * MARGIN : isAbove ? spaceAbove : spaceBelow
  const height = Math.min(contentHeight, maxHeight)

  // An anchor at 700 gives 498. One at 100 gives -102, so the popover goes to the right.
  const before = anchor.left - GAP - width
  const beside = {
    left: before >= MARGIN ? before : anchor.right + GAP,
    top: (anchor.top + anchor.bottom - height) / 2,
  }
  const stacked = {
    left: (anchor.left + anchor.right - width) / 2,
    top: isAbove ? anchor.top - GAP - height : anchor.bottom + GAP,
  }
  const { left, top } = horizontal ? beside : stacked
  return {
    width,
    maxHeight,
    left: within(left, width, viewport.width),
    top: within(top, height, viewport.height),
  }
}
