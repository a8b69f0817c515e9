export interface Size {
  width: number
  height: number
}

const THUMBNAIL_SIDE = 240
/** The space around the picture in the viewer, both sides together, in px. */
const MARGIN = 48

const isUsable = (size: Size | null | undefined): size is Size => !!size && size.width > 0 && size.height > 0

export function thumbnailStyle(size: Size | null | undefined) {
  if (!isUsable(size)) return { width: `${THUMBNAIL_SIDE}px`, aspectRatio: '4 / 3' }
  const scale = Math.min(1, THUMBNAIL_SIDE / size.width, THUMBNAIL_SIDE / size.height)
  return { width: `${size.width * scale}px`, aspectRatio: `${size.width} / ${size.height}` }
}

/** Returns the size of the picture before its rotation, and of the canvas around it. At zoom 1 it fits the viewport. */
export function viewerLayout(size: Size | null | undefined, viewport: Size, zoom: number, rotation: number) {
  const { width, height } = isUsable(size) ? size : { width: 240, height: 180 }
  const [across, down] = rotation % 180 === 0 ? [width, height] : [height, width]
  const fit = Math.min(
    Math.max(1, viewport.width - MARGIN) / across,
    Math.max(1, viewport.height - MARGIN) / down,
  )
  const scale = fit * zoom
  return {
    picture: { width: width * scale, height: height * scale },
    canvas: {
      width: Math.max(viewport.width, across * scale + MARGIN),
      height: Math.max(viewport.height, down * scale + MARGIN),
    },
  }
}
