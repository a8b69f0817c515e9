import type { Size } from '../pointer/path'

/** In the window's pixels. */
export interface Rect extends Size {
  left: number
  top: number
}

export interface Position {
  left: number
  top: number
}

const WINDOW_MARGIN = 8
const CARD_MARGIN = 12
const CARD_GAP = 16

/** Returns where a menu, slider or panel of this size opens beside its button. */
export function placeRect(
  anchor: Rect,
  size: Size,
  viewport: Size,
  mode: 'left' | 'center' | 'side' = 'left',
): Rect {
  const width = Math.min(size.width, viewport.width - 2 * WINDOW_MARGIN)
  const height = Math.min(size.height, viewport.height - 2 * WINDOW_MARGIN)
  const [right, bottom] = [anchor.left + anchor.width, anchor.top + anchor.height]
  let left = mode === 'center' ? anchor.left + (anchor.width - width) / 2 : anchor.left
  let top = bottom + WINDOW_MARGIN

  if (mode === 'side') {
    const before = anchor.left - WINDOW_MARGIN - width
    left = before >= WINDOW_MARGIN ? before : right + WINDOW_MARGIN
    top = anchor.top + (anchor.height - height) / 2
  } else {
    const above = anchor.top - 2 * WINDOW_MARGIN
    const below = viewport.height - bottom - 2 * WINDOW_MARGIN
    if (below < height && above > below) top = anchor.top - WINDOW_MARGIN - height
  }
  return { ...keepInside({ left, top }, { width, height }, viewport, WINDOW_MARGIN), width, height }
}

/** Returns the place where the card covers the least of `obstacles` and is nearest to the first of them. */
export function placeCoachCard(obstacles: Rect[], card: Size, viewport: Size): Position {
  const place = (left: number, top: number) => keepInside({ left, top }, card, viewport, CARD_MARGIN)
  const [main] = obstacles
  if (!main) return place((viewport.width - card.width) / 2, (viewport.height - card.height) / 2)

  const cost = (position: Position) => {
    const box = { ...card, ...position }
    const covered = obstacles.reduce((sum, obstacle) => sum + overlap(box, obstacle), 0)
    return 1000 * covered + betweenCentres(box, main)
  }
  return obstacles
    .flatMap(({ left, top, width, height }) => [
      place(left, top + height + CARD_GAP),
      place(left, top - card.height - CARD_GAP),
      place(left + width + CARD_GAP, top),
      place(left - card.width - CARD_GAP, top),
    ])
    .reduce((best, next) => (cost(next) < cost(best) ? next : best))
}

/** Moves a box into the window. A box that is too large begins at the margin. */
const keepInside = ({ left, top }: Position, size: Size, viewport: Size, margin: number): Position => ({
  left: Math.max(margin, Math.min(left, viewport.width - size.width - margin)),
  top: Math.max(margin, Math.min(top, viewport.height - size.height - margin)),
})

function overlap(a: Rect, b: Rect) {
  const width = Math.min(a.left + a.width, b.left + b.width) - Math.max(a.left, b.left)
  const height = Math.min(a.top + a.height, b.top + b.height) - Math.max(a.top, b.top)
  return Math.max(0, width) * Math.max(0, height)
}

const betweenCentres = (a: Rect, b: Rect) =>
  Math.hypot(a.left + a.width / 2 - b.left - b.width / 2, a.top + a.height / 2 - b.top - b.height / 2)
