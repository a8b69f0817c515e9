import type { TourScope } from './scope/world'

/** In a tour the social layer is shown open, and no narrower than this. */
const SOCIAL_WIDTH = 333

const px = (lengths: Record<string, number>) =>
  Object.entries(lengths)
    .map(([name, length]) => `${name}:${length}px`)
    .join(';')

/** Returns a style as text. If nothing has moved, the text is the same, and Vue renders nothing. */
export const place = (left: number, top: number, width: number, height: number): string =>
  px({ left, top, width: Math.max(0, width), height: Math.max(0, height) })

/** Returns the length that a custom property of the element holds, or 0 without one. */
export const lengthOf = (element: HTMLElement, property: string): number =>
  parseFloat(getComputedStyle(element).getPropertyValue(property)) || 0

/** The page's own social layer, as opposed to a tour's. */
const findSocialLayer = () =>
  [...document.querySelectorAll('[aria-label="社交层"]')].find(
    (layer) => !layer.closest('[data-room-teaching]'),
  )

/** Returns where a scene's social layer stands, measured by the real one. */
export function measureSocialLayer({ presentation }: TourScope, isCompact: boolean) {
  const layer = findSocialLayer()
  presentation.isMac.value = layer?.classList.contains('mac') ?? false
  const box = layer?.getBoundingClientRect()
  const width = Math.max(SOCIAL_WIDTH, box?.width ?? 0)
  presentation.socialWidth.value = width
  const isBeside = !isCompact && box !== undefined
  return {
    style: isBeside ? place(box.right - width, box.top, width, box.height) : 'inset:0',
    /** How many pixels of the page the scene's layer covers that the real one leaves free. */
    overlap: isBeside ? width - box.width : 0,
    /** Whether the real social layer covers the whole window. */
    coversPage: isCompact && !!box?.width,
  }
}
