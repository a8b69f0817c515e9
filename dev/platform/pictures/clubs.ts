import { svg, times, type Random } from './svg'

/** Draws the clubs' emblems, and a scene for each club: by day for its banner, by night for its background. */

const WIDTH = 1600
const HEIGHT = 900

interface Light {
  /** Colours from the top of the sky to the horizon. */
  sky: [string, string, string]
  /** Colours from the farthest layer to the nearest. */
  ground: [string, string, string]
  lamp: string
}

const sky = ({ sky: [top, middle, low], lamp }: Light) =>
  `<defs><linearGradient id="sky" x2="0" y2="1"><stop stop-color="${top}"/><stop offset=".45" stop-color="${middle}"/><stop offset=".8" stop-color="${low}"/></linearGradient><radialGradient id="halo"><stop stop-color="${lamp}" stop-opacity=".6"/><stop offset=".3" stop-color="${lamp}" stop-opacity=".2"/><stop offset="1" stop-color="${lamp}" stop-opacity="0"/></radialGradient></defs><rect width="${WIDTH}" height="${HEIGHT}" fill="url(#sky)"/>`

/** A light with its halo. */
const glow = (x: number, y: number, size: number, fill: string) =>
  `<circle cx="${x.toFixed()}" cy="${y.toFixed()}" r="${(size * 5).toFixed()}" fill="url(#halo)"/><circle cx="${x.toFixed()}" cy="${y.toFixed()}" r="${size.toFixed(1)}" fill="${fill}"/>`

const stars = (random: Random, count: number) =>
  times(
    count,
    () =>
      `<circle cx="${(random() * WIDTH).toFixed()}" cy="${(random() * 480).toFixed()}" r="${(random() * 1.8 + 0.5).toFixed(1)}" fill="#fff" opacity="${(0.3 + random() * 0.6).toFixed(2)}"/>`,
  )

function ridge(random: Random, base: number, rise: number, fill: string): string {
  const points = Array.from(
    { length: 17 },
    (_, step) => `${step * 100},${(base - random() * rise).toFixed()}`,
  )
  return `<path d="M0 ${HEIGHT}L${points.join(' ')}L${WIDTH} ${HEIGHT}Z" fill="${fill}"/>`
}

const fir = (x: number, y: number, size: number) =>
  `<path d="M${x} ${y - size * 2.6}l${size * 0.5} ${size}h-${size * 0.2}l${size * 0.5} ${size * 0.8}h-${size * 0.2}l${size * 0.5} ${size * 0.8}h-${size * 2.2}l${size * 0.5}-${size * 0.8}h-${size * 0.2}l${size * 0.5}-${size * 0.8}h-${size * 0.2}z"/>`

/** A lit tent by a lake. */
function lakeside(random: Random, { ground: [far, near, dark], lamp }: Light): string {
  return `${stars(random, 70)}${glow(1130, 190, 46, '#fff3d6')}${ridge(random, 520, 170, far)}${ridge(random, 570, 90, near)}
<rect y="560" width="${WIDTH}" height="340" fill="${far}"/>${times(16, (row) => `<path d="M${(900 + random() * 380).toFixed()} ${580 + row * 14}h${(60 + random() * 150).toFixed()}" stroke="#fff3d6" stroke-width="3" opacity="${(0.4 - row * 0.022).toFixed(2)}"/>`)}
<path d="M0 690Q420 620 760 740T1600 800V900H0Z" fill="${dark}"/><g fill="${dark}">${times(15, (index) => fir(30 + index * 46 + random() * 20, 700 - random() * 20, 34 + random() * 44))}${times(7, () => fir(1280 + random() * 300, 830, 60 + random() * 50))}</g>
${glow(560, 700, 60, lamp)}<path d="M440 760L560 620L700 760Z" fill="${lamp}"/><path d="M560 620L596 760H530Z" fill="${dark}"/>
${times(34, () => glow(random() * WIDTH, 430 + random() * 400, 2.4 + random() * 2.6, lamp))}`
}

/** A city at the end of the week, under a setting sun. */
function skyline(random: Random, { ground: [far, near, dark], lamp }: Light): string {
  const towers = (count: number, base: number, tall: number, fill: string, lit: number) =>
    times(count, (index) => {
      const width = WIDTH / count + 8
      const x = index * (WIDTH / count)
      const height = tall * (0.35 + random() * 0.65)
      const windows = times(Math.floor(height / 34) * 3, (place) =>
        random() < lit
          ? `<rect x="${(x + 14 + (place % 3) * (width / 3.4)).toFixed()}" y="${(base - height + 16 + Math.floor(place / 3) * 34).toFixed()}" width="12" height="16" fill="${lamp}" opacity="${(0.5 + random() * 0.5).toFixed(2)}"/>`
          : '',
      )
      return `<rect x="${x.toFixed()}" y="${(base - height).toFixed()}" width="${width.toFixed()}" height="${(height + 400).toFixed()}" fill="${fill}"/>${windows}`
    })
  const sun = times(
    7,
    (line) =>
      `<rect x="760" y="${330 + line * 34}" width="520" height="${4 + line * 3}" fill="${far}" opacity=".55"/>`,
  )
  return `${glow(1010, 330, 190, lamp)}${sun}${towers(22, 640, 260, far, 0)}${towers(15, 740, 360, near, 0.28)}${towers(9, 900, 330, dark, 0.34)}`
}

/** A town of cubes. */
function blocks(random: Random, { ground: [far, near, dark], lamp }: Light): string {
  const side = 46
  const cube = (column: number, row: number, level: number, top: string, window: boolean) => {
    const x = 800 + (column - row) * side
    const y = 470 + (column + row) * side * 0.5 - level * side
    const lit = window ? `<path d="M${x + 14} ${y + side * 0.82}l16-8v16l-16 8z" fill="${lamp}"/>` : ''
    return `<path d="M${x} ${y - side / 2}l${side} ${side / 2}l-${side} ${side / 2}l-${side}-${side / 2}z" fill="${top}"/><path d="M${x - side} ${y}l${side} ${side / 2}v${side}l-${side}-${side / 2}z" fill="${near}"/><path d="M${x + side} ${y}l-${side} ${side / 2}v${side}l${side}-${side / 2}z" fill="${dark}"/>${lit}`
  }
  const town = times(20 * 20, (place) => {
    const [column, row] = [(place % 20) - 6, Math.floor(place / 20) - 6]
    const middle = Math.hypot(column - 2, row - 2)
    const height = random() > 0.62 ? Math.round(random() * Math.max(1, 8 - middle)) : 0
    return times(height + 1, (level) =>
      cube(column, row, level, level ? lamp : far, level > 0 && random() > 0.6),
    )
  })
  return `<g fill="#fff" opacity=".3">${times(9, () => `<rect x="${Math.round(random() * 30) * 50}" y="${60 + Math.round(random() * 5) * 30}" width="${150 + Math.round(random() * 4) * 50}" height="30"/>`)}</g>${town}`
}

/** A base beneath a ringed planet, and a rocket that has just left. */
function launchpad(random: Random, { ground: [far, near, dark], lamp }: Light): string {
  const dome = (x: number, size: number) =>
    `<path d="M${x - size} 780a${size} ${size} 0 0 1 ${size * 2} 0z" fill="${near}"/><path d="M${x - size * 0.7} 780a${size * 0.7} ${size * 0.7} 0 0 1 ${size * 0.7}-${size * 0.7}" fill="none" stroke="${lamp}" stroke-width="5" opacity=".7"/>`
  return `${stars(random, 190)}<g transform="rotate(-17 1130 270)"><circle cx="1130" cy="270" r="180" fill="${far}"/><path d="M950 270a180 180 0 0 0 360 0q-180 70-360 0z" fill="${near}" opacity=".8"/><ellipse cx="1130" cy="270" rx="310" ry="52" fill="none" stroke="${lamp}" stroke-width="16" opacity=".75"/><path d="M950 268a180 180 0 0 1 360 0q-180-64-360 0z" fill="${far}"/></g>
<path d="M520 780Q500 560 580 330L606 330Q560 560 590 780Z" fill="#fff" opacity=".5"/>${glow(594, 336, 26, lamp)}<path d="M566 330q-4-90 44-140q34 62 16 144z" fill="#f4f1ff"/><circle cx="602" cy="262" r="11" fill="${near}"/>
${ridge(random, 740, 110, near)}${dome(240, 86)}${dome(410, 54)}${dome(900, 70)}${ridge(random, 820, 50, dark)}`
}

/** Cats on the roofs, before the moon. */
function rooftops(random: Random, { ground: [far, near, dark], lamp }: Light): string {
  const cat = (x: number, y: number, size: number) =>
    `<g transform="translate(${x} ${y}) scale(${size})" fill="${dark}"><path d="M-26 0c-6-44 4-62 14-70l-4-26 14 12h12l14-12-2 28c12 12 18 34 14 68z"/><path d="M20-6c36 6 44-20 34-46" fill="none" stroke="${dark}" stroke-width="9" stroke-linecap="round"/><path d="M-6-76h5M9-76h5" stroke="${lamp}" stroke-width="5"/></g>`
  const roof = (x: number, y: number, width: number, fill: string) =>
    `<path d="M${x} ${y}l${width * 0.16}-70h${width * 0.68}l${width * 0.16} 70v500h-${width}z" fill="${fill}"/>${times(6, (place) => (random() > 0.45 ? `<rect x="${x + width * 0.14 + (place % 3) * width * 0.27}" y="${y + 50 + Math.floor(place / 3) * 90}" width="34" height="46" fill="${lamp}" opacity=".8"/>` : ''))}`
  return `${stars(random, 60)}<circle cx="1080" cy="330" r="230" fill="${lamp}"/><circle cx="1010" cy="270" r="38" fill="#000" opacity=".06"/><circle cx="1160" cy="400" r="56" fill="#000" opacity=".06"/>
${times(6, (index) => roof(index * 290 - 60, 560 + random() * 60, 300, far))}${times(5, (index) => roof(index * 350 - 90, 690 + random() * 40, 360, near))}
<path d="M700 640h900v300H700z" fill="${dark}"/><path d="M700 640l60-46h840v60z" fill="${dark}"/>${cat(960, 600, 1.7)}${cat(1090, 600, 1.25)}${cat(1330, 600, 1.5)}`
}

const clubs: Record<
  string,
  {
    draw: (random: Random, light: Light) => string
    night: Light
    day: Light
    emblem: [string, string, string]
  }
> = {
  firefly: {
    draw: lakeside,
    night: {
      sky: ['#0b1533', '#23406b', '#e39a5a'],
      ground: ['#24476b', '#17304f', '#0a1626'],
      lamp: '#ffc45e',
    },
    day: {
      sky: ['#3a2a63', '#b4567a', '#ffb978'],
      ground: ['#7a4a78', '#4b3163', '#241b3d'],
      lamp: '#ffe08a',
    },
    emblem: [
      '#f3a94a',
      '#b4541a',
      '<circle cx="64" cy="74" r="21"/><path d="M64 50C40 20 16 34 24 52c5 11 24 12 40-2C80 64 99 63 104 52c8-18-16-32-40-2z" opacity=".72"/>',
    ],
  },
  weekend: {
    draw: skyline,
    night: {
      sky: ['#101b4d', '#3b5bb5', '#ff9f8a'],
      ground: ['#33519e', '#1d2f6b', '#0c1535'],
      lamp: '#ffd9a0',
    },
    day: {
      sky: ['#1f6fb8', '#7cc4e8', '#ffe3b0'],
      ground: ['#5fa2cf', '#2f6fa6', '#173f66'],
      lamp: '#fff3c9',
    },
    emblem: [
      '#4fa6f2',
      '#1f4fa8',
      '<path d="M38 42h52c18 0 26 50 10 50-10 0-12-16-22-16H50c-10 0-12 16-22 16-16 0-8-50 10-50z"/><path d="M40 60h16M48 52v16" stroke="#1f4fa8" stroke-width="6"/><circle cx="82" cy="60" r="6" fill="#1f4fa8"/>',
    ],
  },
  masons: {
    draw: blocks,
    night: {
      sky: ['#0d3a4a', '#1f8a86', '#bfe9c4'],
      ground: ['#3fae84', '#1f7a63', '#105247'],
      lamp: '#ffe9a6',
    },
    day: {
      sky: ['#3aa0c9', '#9fdcec', '#f3fbe6'],
      ground: ['#6cc36a', '#3f9a54', '#2b7343'],
      lamp: '#ffd27d',
    },
    emblem: [
      '#2fbf95',
      '#0b6b58',
      '<path d="M64 24l36 20-36 20-36-20z"/><path d="M26 50l34 19v38L26 88z" opacity=".7"/><path d="M102 50L68 69v38l34-19z" opacity=".45"/>',
    ],
  },
  starport: {
    draw: launchpad,
    night: {
      sky: ['#0b0a24', '#2a1c5e', '#7a4bb0'],
      ground: ['#9a7be6', '#4a3496', '#17103a'],
      lamp: '#ffd28f',
    },
    day: {
      sky: ['#1d1450', '#8a3f8f', '#ff9a76'],
      ground: ['#f0a07a', '#9a4a7d', '#35194f'],
      lamp: '#ffe6b8',
    },
    emblem: [
      '#9a7cf0',
      '#4a2fa6',
      '<circle cx="64" cy="64" r="24"/><ellipse cx="64" cy="64" rx="46" ry="13" fill="none" stroke="#fff" stroke-width="7" transform="rotate(-22 64 64)" opacity=".8"/>',
    ],
  },
  nightcats: {
    draw: rooftops,
    night: {
      sky: ['#1a0a24', '#5a1c46', '#d9506a'],
      ground: ['#7a2a50', '#461736', '#14070f'],
      lamp: '#ffe3b3',
    },
    day: {
      sky: ['#271a4d', '#6a3f8f', '#f0a0b8'],
      ground: ['#8a5a9f', '#553470', '#20112f'],
      lamp: '#fff1dc',
    },
    emblem: [
      '#ee5c78',
      '#8f1c3f',
      '<path d="M30 96c-8-26-4-44 2-52l-2-24 22 14h24l22-14-2 24c6 8 10 26 2 52-16 12-52 12-68 0z"/><path d="M48 62v12M80 62v12" stroke="#8f1c3f" stroke-width="8" stroke-linecap="round"/>',
    ],
  },
}

const find = (slug: string) => clubs[slug] ?? clubs.firefly!

export function clubScene(random: Random, slug: string, time: 'day' | 'night'): string {
  const club = find(slug)
  const light = club[time]
  // By day the scene is mirrored, so that banner and background don't look like the same picture.
  const turn = time === 'day' ? `translate(${WIDTH}) scale(-1 1)` : ''
  return svg(WIDTH, HEIGHT, `${sky(light)}<g transform="${turn}">${club.draw(random, light)}</g>`)
}

export function clubEmblem(_random: Random, slug: string): string {
  const [from, to, sign] = find(slug).emblem
  return svg(
    128,
    128,
    `<defs><linearGradient id="g" x2=".6" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient></defs><rect width="128" height="128" fill="url(#g)"/><g fill="#fff">${sign}</g>`,
  )
}
