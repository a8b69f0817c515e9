import type { Point, Rectangle, Screen } from 'electron'

/** Rows are 32 px high and 6 px apart, inside 12 px of padding and a border. The page's styles use the same numbers. */
export const ROW_PITCH = 38
export const FIRST_ROW_TOP = 13
export const MIN_SIZE = { width: 180, height: 58 }
const WIDTH = 300

export const voiceWidgetHeight = (rows: number) => Math.max(MIN_SIZE.height, 20 + ROW_PITCH * rows)

export const contains = (area: Rectangle, { x, y }: Point) =>
  x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height

const overlaps = (a: Rectangle, b: Rectangle) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

/** Moves the widget into the work area, as near to `place` as possible. If it is too high, its top stays visible. */
export function fitInto(area: Rectangle, place: Point, height: number): Rectangle {
  const width = Math.min(WIDTH, area.width)
  return {
    x: Math.max(area.x, Math.min(place.x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(place.y, area.y + area.height - height)),
    width,
    height,
  }
}

/** Returns the saved place if it is on a display, else the upper right corner of the primary display. */
export function voiceWidgetBounds(
  screen: Pick<Screen, 'getAllDisplays' | 'getPrimaryDisplay'>,
  saved: Point | null,
  height: number,
): Rectangle {
  if (saved) {
    const areas = screen.getAllDisplays().map(({ workArea }) => workArea)
    const home =
      areas.find((area) => contains(area, saved)) ??
      areas.find((area) => overlaps(area, { ...saved, width: WIDTH, height }))
    if (home) return fitInto(home, saved, height)
  }
  const { x, y, width } = screen.getPrimaryDisplay().workArea
  return { x: x + width - 280, y: y + 24, width: 260, height }
}
