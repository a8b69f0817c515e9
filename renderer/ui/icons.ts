import { brandGlyphs, outlineGlyphs } from './icon-glyphs'

const slash = '<path d="M2 2l20 20"/>'
/** Drawn by hand: the outline set has no crossed-out lock or key. */
const ownGlyphs = {
  lockoff: `<rect width="18" height="11" x="3" y="11" rx="2"/><path d="M7 11V7a5 5 0 0 1 10 0v4"/>${slash}`,
  keyoff: outlineGlyphs.key + slash,
}

export type IconName = keyof typeof outlineGlyphs | keyof typeof brandGlyphs | keyof typeof ownGlyphs

interface Glyph {
  body: string
  viewBox: string
  mirrored: boolean
}

const outlines: Record<string, string> = { ...outlineGlyphs, ...ownGlyphs }
const brands: Record<string, { viewBox: string; body: string }> = brandGlyphs

export const iconNames = [...Object.keys(outlines), ...Object.keys(brands)] as IconName[]

/** Returns the icon to draw. An unknown name, which only data from outside can contain, gives an empty square. */
export function findGlyph(name: string): Glyph {
  const brand = Object.hasOwn(brands, name) ? brands[name] : undefined
  const body = brand?.body ?? (Object.hasOwn(outlines, name) ? outlines[name] : undefined)
  return {
    body: body ?? '',
    viewBox: brand?.viewBox ?? '0 0 24 24',
    mirrored: name === 'door' || name === 'restore',
  }
}
