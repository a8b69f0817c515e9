/*
 * Turns a kind of picture and a name into a complete SVG string. drawPicture looks up the drawing
 * function for the kind and hands it a generator seeded from the kind and the name. The functions
 * below take their varying numbers from that generator, so adding, removing or moving one call of
 * random() changes whatever is drawn from it afterwards. pictureUrl puts the same pair into an
 * address.
 */
import { clubEmblem, clubScene } from './clubs'
import { seededRandom } from './seed'
import { svg, type Random } from './svg'

/*
 * The pictures contain no text: inside <img> they can't use the client's own fonts, and a bare Linux machine has no
 * Chinese fonts.
 */

type PictureKind =
  | 'club-emblem'
  | 'club-banner'
  | 'club-background'
  | 'avatar'
  | 'cover'
  | 'logo'
  | 'scene'
  | 'sticker'
  | 'medal'

/** The address of a drawn picture; the same name always looks the same. */
export function pictureUrl(kind: PictureKind, name: string): string {
  // The name is escaped so that a slash or question mark stays inside its path segment. It must be
  // decoded before it reaches drawPicture, because the escaped form is a different seed.
  return `/media/pictures/${kind}/${encodeURIComponent(name)}.svg`
}

/**
 * Callers add offsets to a hue, so it may pass 360: 350 + 150 = 500 becomes 140. Rounding comes
 * first, so 359.7 becomes 0 and not 360.
 */
const colour = (hue: number, saturation: number, lightness: number) =>
  `hsl(${Math.round(hue) % 360} ${saturation}% ${lightness}%)`

/**
 * The drawings here that use a gradient give it the id "g". That works while each picture is a
 * document of its own; inlined into one page, their ids would clash.
 */
const gradient = (id: string, from: string, to: string) =>
  `<defs><linearGradient id="${id}" x1="0" y1="0" x2="0.6" y2="1"><stop offset="0" stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient></defs>`

/** An animal's face. Its ears, eyes and mouth make people distinguishable even at 24 pixels. */
function avatar(random: Random): string {
  const hue = random() * 360
  const fur = colour(hue + 150, 55, 78)
  const dark = colour(hue + 150, 35, 28)
  const tall = 18 + random() * 26
  const lean = random() * 10
  const round = random() > 0.45
  // The two sides mirror the ear around x = 64: with a lean of 4, round ears sit at 34 and 94.
  // Ears are painted before the head, which covers their lower ends.
  const ears = [-1, 1].map((side) =>
    round
      ? `<ellipse cx="${64 + side * (26 + lean)}" cy="${44 - tall / 3}" rx="13" ry="${tall * 0.7}" fill="${fur}"/>`
      : `<path d="M${64 + side * 12} 42 L${64 + side * (38 + lean)} ${38 - tall} L${64 + side * 44} 62 Z" fill="${fur}"/>`,
  )
  const eye = 4 + random() * 3
  const gap = 13 + random() * 6
  const mouth = random() > 0.5 ? 'M56 88 Q64 97 72 88' : 'M54 88 Q59 94 64 88 Q69 94 74 88'
  return svg(
    128,
    128,
    `${gradient('g', colour(hue, 62, 66), colour(hue + 40, 52, 46))}<rect width="128" height="128" fill="url(#g)"/>
${ears.join('')}<ellipse cx="64" cy="76" rx="40" ry="${34 + random() * 5}" fill="${fur}"/>
<circle cx="${64 - gap}" cy="72" r="${eye}" fill="${dark}"/><circle cx="${64 + gap}" cy="72" r="${eye}" fill="${dark}"/>
<path d="${mouth}" fill="none" stroke="${dark}" stroke-width="3.5" stroke-linecap="round"/>`,
  )
}

/** Layers of hills under a sun or moon, for posters, covers and backdrops. */
function landscape(random: Random, width: number, height: number): string {
  const hue = random() * 360
  const sun = { x: width * (0.2 + random() * 0.6), y: height * (0.18 + random() * 0.22) }
  // From far to near, each layer starts lower, has flatter peaks and is darker. At a height of
  // 900, the farthest has its base at 432 and peaks no higher than 252.
  const hills = [0, 1, 2, 3].map((layer) => {
    const base = height * (0.48 + layer * 0.13)
    // Nine points make eight equal steps, so the ridge runs exactly from the left edge to the
    // right one.
    const points = Array.from({ length: 9 }, (_, step) => {
      const y = base - random() * height * (0.2 - layer * 0.035)
      return `${((step * width) / 8).toFixed(0)},${y.toFixed(0)}`
    })
    return `<polygon points="0,${height} ${points.join(' ')} ${width},${height}" fill="${colour(hue + 25 * layer, 48, 40 - layer * 9)}"/>`
  })
  const stars = Array.from(
    { length: 24 },
    () =>
      `<circle cx="${(random() * width).toFixed(0)}" cy="${(random() * height * 0.45).toFixed(0)}" r="${(random() * width * 0.003 + 0.6).toFixed(1)}" fill="#fff" opacity="0.7"/>`,
  )
  // Later shapes cover earlier ones: sky, stars, sun, hills. A low sun can therefore be partly
  // hidden behind a ridge.
  return svg(
    width,
    height,
    `${gradient('g', colour(hue + 200, 62, 34), colour(hue + 20, 82, 66))}<rect width="${width}" height="${height}" fill="url(#g)"/>
${stars.join('')}<circle cx="${sun.x.toFixed(0)}" cy="${sun.y.toFixed(0)}" r="${(height * 0.11).toFixed(0)}" fill="${colour(hue + 40, 95, 86)}"/>${hills.join('')}`,
  )
}

function logo(random: Random): string {
  const hue = random() * 360
  const cells = [0, 1, 2].flatMap((row) =>
    [0, 1].flatMap((column) => {
      // One draw decides about a whole cell. Column 0 stands for both outer squares, so they
      // appear or vanish together.
      if (random() < 0.35) return []
      const y = 20 + row * 30
      const size = 26
      // The pattern is symmetrical, so that it looks like a logo.
      return (column ? [51] : [20, 82]).map(
        (x) =>
          `<rect x="${x}" y="${y}" width="${size}" height="${size}" rx="${4 + row * 4}" fill="#fff" opacity="${0.95 - row * 0.18}"/>`,
      )
    }),
  )
  return svg(
    128,
    128,
    `${gradient('g', colour(hue, 62, 56), colour(hue + 50, 58, 34))}<rect width="128" height="128" rx="26" fill="url(#g)"/>${cells.join('')}`,
  )
}

function sticker(random: Random): string {
  const hue = 30 + random() * 40
  // The round eyes take their fill from the surrounding group; the arcs have to switch it off, or
  // they would become solid shapes.
  const eyes = [
    '<circle cx="44" cy="56" r="7"/><circle cx="84" cy="56" r="7"/>',
    '<path d="M34 58 Q44 46 54 58 M74 58 Q84 46 94 58" fill="none" stroke="#3a2a1a" stroke-width="6" stroke-linecap="round"/>',
    '<path d="M36 48 L52 62 M52 48 L36 62 M76 48 L92 62 M92 48 L76 62" stroke="#3a2a1a" stroke-width="6" stroke-linecap="round"/>',
  ][Math.floor(random() * 3)]
  const mouth = ['M42 82 Q64 104 86 82', 'M46 92 Q64 76 82 92', 'M46 86 H82', 'M52 84 a12 12 0 1 0 24 0 Z'][
    Math.floor(random() * 4)
  ]
  return svg(
    128,
    128,
    `<circle cx="64" cy="66" r="54" fill="${colour(hue, 95, 62)}" stroke="${colour(hue, 80, 42)}" stroke-width="4"/><g fill="#3a2a1a">${eyes}</g><path d="${mouth}" fill="${random() > 0.5 ? '#b6423a' : 'none'}" stroke="#3a2a1a" stroke-width="6" stroke-linecap="round"/>`,
  )
}

function medal(random: Random): string {
  const hue = random() * 360
  const points = 5 + Math.floor(random() * 4)
  // Corners alternate between the radii 30 and 17, and the quarter turn back puts the first one on
  // top. Five points give ten corners 36 degrees apart, starting at 48,18.
  const star = Array.from({ length: points * 2 }, (_, index) => {
    const radius = index % 2 ? 17 : 30
    const angle = (Math.PI * index) / points - Math.PI / 2
    return `${(48 + radius * Math.cos(angle)).toFixed(1)},${(48 + radius * Math.sin(angle)).toFixed(1)}`
  })
  return svg(
    96,
    96,
    `${gradient('g', colour(hue, 85, 70), colour(hue + 30, 75, 42))}<circle cx="48" cy="48" r="44" fill="url(#g)"/><polygon points="${star.join(' ')}" fill="#fff" opacity="0.92"/>`,
  )
}

/**
 * The Record type makes the compiler demand a drawing for each kind.
 */
const drawings: Record<PictureKind, (random: Random, name: string) => string> = {
  'club-emblem': clubEmblem,
  'club-banner': (random, slug) => clubScene(random, slug, 'day'),
  'club-background': (random, slug) => clubScene(random, slug, 'night'),
  avatar,
  cover: (random) => landscape(random, 600, 800),
  logo,
  scene: (random) => landscape(random, 1600, 900),
  sticker,
  medal,
}

export function drawPicture(kind: string, name: string): string | null {
  // The kind can be any string. Checking own keys keeps out inherited ones such as "constructor",
  // which a plain lookup would find; an unknown kind gives null.
  const draw = Object.hasOwn(drawings, kind) ? drawings[kind as PictureKind] : null
  // The kind is part of the seed, so an avatar and a logo of the same name don't share their
  // numbers.
  return draw ? draw(seededRandom(`${kind}/${name}`), name) : null
}
