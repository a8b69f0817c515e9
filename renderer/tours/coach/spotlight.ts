import type { Size } from '../pointer/path'
import { shownBox } from '../shown-box'
import type { Rect } from './placement'

const AIR = 5

/** Returns the boxes of the elements' visible parts, each with a small margin. */
export const boxesAround = (elements: Iterable<Element>): Rect[] =>
  [...new Set(elements)]
    .map(shownBox)
    .filter(({ width, height }) => width > 0 && height > 0)
    .map(({ left, top, width, height }) => ({
      left: left - AIR,
      top: top - AIR,
      width: width + 2 * AIR,
      height: height + 2 * AIR,
    }))

/** Cuts the boxes off at the window's edges, so that each ring is visible on all sides. */
export const holesFor = (boxes: Rect[], viewport: Size): Rect[] =>
  boxes
    .map((box) => {
      const [left, top] = [Math.max(1, box.left), Math.max(1, box.top)]
      return {
        left,
        top,
        width: Math.min(box.left + box.width, viewport.width - 1) - left,
        height: Math.min(box.top + box.height, viewport.height - 1) - top,
      }
    })
    .filter(({ width, height }) => width > 0 && height > 0)
