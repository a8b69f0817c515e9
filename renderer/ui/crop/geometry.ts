export interface Size {
  width: number
  height: number
}

/** In pixels of the picture at its natural size; not rounded. */
export interface CropSelection extends Size {
  x: number
  y: number
}

export type CropHandle = 'nw' | 'ne' | 'sw' | 'se'

const MIN_SIDE = 24

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high))
const fitSide = (wanted: number, room: number) => clamp(wanted, Math.min(MIN_SIDE, room), room)

/** Returns the largest centred rectangle with the ratio `aspect`, or the whole picture if there is no ratio. */
export function initialCropSelection(picture: Size, aspect?: number): CropSelection {
  if (!aspect) return { x: 0, y: 0, width: picture.width, height: picture.height }
  const width = Math.min(picture.width, picture.height * aspect)
  // Rounding can make the quotient slightly too large. `y` would then be below 0, and the export would refuse it.
  const height = Math.min(picture.height, width / aspect)
  return { x: (picture.width - width) / 2, y: (picture.height - height) / 2, width, height }
}

export function moveCropSelection(from: CropSelection, dx: number, dy: number, picture: Size): CropSelection {
  return {
    ...from,
    x: clamp(from.x + dx, 0, picture.width - from.width),
    y: clamp(from.y + dy, 0, picture.height - from.height),
  }
}

/** The corner opposite the handle stays. With a ratio, the larger of the two movements decides the size. */
export function resizeCropSelection(
  from: CropSelection,
  handle: CropHandle,
  dx: number,
  dy: number,
  picture: Size,
  aspect?: number,
): CropSelection {
  const east = handle.endsWith('e')
  const south = handle.startsWith('s')
  const keptX = east ? from.x : from.x + from.width
  const keptY = south ? from.y : from.y + from.height
  const roomX = east ? picture.width - keptX : keptX
  const roomY = south ? picture.height - keptY : keptY
  const wantedWidth = from.width + (east ? dx : -dx)
  const wantedHeight = from.height + (south ? dy : -dy)

  const width = aspect
    ? fitSide(
        Math.abs(dx) >= Math.abs(dy * aspect) ? wantedWidth : wantedHeight * aspect,
        Math.min(roomX, roomY * aspect),
      )
    : fitSide(wantedWidth, roomX)
  const height = aspect ? width / aspect : fitSide(wantedHeight, roomY)

  return {
    x: Math.max(0, east ? keptX : keptX - width),
    y: Math.max(0, south ? keptY : keptY - height),
    width,
    height,
  }
}

/** The factor at which `content` just fits into `room`; 1 while either is unmeasured. */
export function fitScale(content: Size, room: Size): number {
  const scale = Math.min(room.width / content.width, room.height / content.height)
  return Number.isFinite(scale) && scale > 0 ? scale : 1
}

const namedRatios = ['1:1', '3:1', '8:5', '16:9', '19:10', '3:2', '2:3', '4:3', '3:4', '9:16']

export function cropRatioLabel(aspect: number): string {
  const named = namedRatios.find((name) => {
    const [width, height] = name.split(':')
    return Math.abs(Number(width) / Number(height) - aspect) < 0.0001
  })
  return named ?? `${Number(aspect.toFixed(3))}:1`
}
