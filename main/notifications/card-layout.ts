import type { Rectangle } from 'electron'
import type { NotificationCorner } from '../../bridge'

export const CARD_WIDTH = 356
const MARGIN = 16
const GAP = 9

const atLeast = (least: number, value: number) => Math.max(least, Math.floor(value))

export const isLeft = (corner: NotificationCorner) => corner.endsWith('left')

/** Returns the bounds of each card, the first one nearest to the corner. On a small screen, cards and gaps shrink. */
export function layoutNotificationCards(
  area: Rectangle,
  corner: NotificationCorner,
  heights: number[],
): Rectangle[] {
  const count = heights.length
  const side = Math.min(MARGIN, atLeast(0, (area.width - 1) / 2))
  const margin = Math.min(MARGIN, atLeast(0, (area.height - count) / 2))
  const gap = count > 1 ? Math.min(GAP, atLeast(0, (area.height - 2 * margin - count) / (count - 1))) : 0
  const highest = atLeast(1, (area.height - 2 * margin - gap * (count - 1)) / count)
  const width = atLeast(1, Math.min(CARD_WIDTH, area.width - 2 * side))
  const x = isLeft(corner) ? area.x + side : area.x + area.width - side - width

  let used = margin
  return heights.map((wanted) => {
    const height = Math.min(wanted, highest)
    const y = corner.startsWith('top') ? area.y + used : area.y + area.height - used - height
    used += height + gap
    return { x, y, width, height }
  })
}
