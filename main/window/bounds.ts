/*
 * Decides where a window opens. `restoreWindowBounds` keeps a saved place if its title strip can
 * be grabbed on some display, picks the display that shows the largest part of the window, and
 * then fits the size and clamps the position to that work area. Otherwise it centres the default
 * size on the primary display. `isWithinReach` applies the same grab test to given bounds.
 */
import type { Rectangle } from 'electron'
import type { WindowState } from '../preferences'

interface Size {
  width: number
  height: number
}

interface Display {
  workArea: Rectangle
}

const TITLE_STRIP = 32
const VISIBLE_WIDTH = 120
const VISIBLE_HEIGHT = 16

function intersection(a: Rectangle, b: Rectangle): Size {
  return {
    width: Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)),
    height: Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)),
  }
}

/** Reduces a size to the work area, but never below `minimum`. */
function fit(size: Size, area: Rectangle, minimum: Size): Size {
  return {
    width: Math.max(minimum.width, Math.min(size.width, area.width)),
    height: Math.max(minimum.height, Math.min(size.height, area.height)),
  }
}

export function centredBounds(size: Size, { workArea }: Display, minimum: Size): Rectangle {
  const fitted = fit(size, workArea, minimum)
  return {
    x: Math.round(workArea.x + Math.max(0, (workArea.width - fitted.width) / 2)),
    y: Math.round(workArea.y + Math.max(0, (workArea.height - fitted.height) / 2)),
    ...fitted,
  }
}

/** Whether the area shows enough of the window's title bar for the user to drag the window. */
function canGrab(saved: Rectangle, area: Rectangle): boolean {
  const strip = { ...saved, height: Math.min(saved.height, TITLE_STRIP) }
  const visible = intersection(strip, area)
  // A window smaller than the limits must show its full width or strip height. The checks against
  // 0 reject an empty rectangle, for which the other limits would be 0 too.
  return (
    visible.width > 0 &&
    visible.height > 0 &&
    visible.width >= Math.min(VISIBLE_WIDTH, saved.width) &&
    visible.height >= Math.min(VISIBLE_HEIGHT, strip.height)
  )
}

export const isWithinReach = (bounds: Rectangle, displays: Display[]) =>
  displays.some(({ workArea }) => canGrab(bounds, workArea))

/** Returns where a window opens: at its saved place, or at the default place if no display shows the saved one. */
export function restoreWindowBounds(
  saved: WindowState | null,
  displays: Display[],
  primary: Display,
  defaultSize: Size,
  minimum: Size,
): WindowState {
  const fallback = { bounds: centredBounds(defaultSize, primary, minimum), maximized: false }
  if (!saved) return fallback
  let best: { area: Rectangle; shown: number } | null = null
  for (const { workArea: area } of displays) {
    if (!canGrab(saved.bounds, area)) continue
    const { width, height } = intersection(saved.bounds, area)
    // Strictly more, so equal parts leave the earlier display in place.
    if (!best || width * height > best.shown) best = { area, shown: width * height }
  }
  if (!best) return fallback
  const { area } = best
  const size = fit(saved.bounds, area, minimum)
  // The start edge wins: if `minimum` is larger than the work area, the window sticks out at the
  // right or bottom, and its title bar stays in view. With x 1800, a length of 1000 and a room of
  // 1920 from 0, this gives 920.
  const clamp = (at: number, from: number, room: number, length: number) =>
    Math.round(Math.max(from, Math.min(at, from + room - length)))
  return {
    bounds: {
      x: clamp(saved.bounds.x, area.x, area.width, size.width),
      y: clamp(saved.bounds.y, area.y, area.height, size.height),
      ...size,
    },
    maximized: saved.maximized,
  }
}
