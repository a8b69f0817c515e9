import { readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { root } from './root'

/**
 * Copies the icons that the client uses into one small module. The two icon sets contain thousands. Run it after a
 * change of the tables: `npx tsx scripts/icons.ts && npx oxfmt renderer/ui/icon-glyphs.ts`.
 */

/** Icons that have another name in the outline set. The icons in `sameName` have the same name there. */
const outline = {
  shield: 'shield-check',
  close: 'x',
  alert: 'circle-alert',
  zoomin: 'zoom-in',
  zoomout: 'zoom-out',
  rotate: 'rotate-cw',
  fit: 'scan',
  upgrade: 'circle-arrow-up',
  arrow: 'arrow-right',
  checkcircle: 'circle-check',
  xcircle: 'circle-x',
  minuscircle: 'circle-minus',
  helpcircle: 'circle-help',
  loader: 'loader-circle',
  chevron: 'chevron-right',
  chevronleft: 'chevron-left',
  chevrondown: 'chevron-down',
  chevronsdown: 'chevrons-down',
  external: 'external-link',
  key: 'key-round',
  minimize: 'minus',
  logout: 'log-out',
  unlock: 'lock-open',
  chat: 'message-square',
  steward: 'headset',
  support: 'headset',
  sms: 'message-square-text',
  dice: 'dice-5',
  door: 'door-open',
  join: 'log-in',
  userplus: 'user-round-plus',
  share: 'share-2',
  club: 'users',
  grid: 'layout-grid',
  gamepad: 'gamepad-2',
  sparkles: 'sparkle',
  maximize: 'square',
  restore: 'copy',
  user: 'user-round',
  refresh: 'refresh-cw',
  edit: 'square-pen',
  idcard: 'id-card',
  phone: 'smartphone',
  qr: 'qr-code',
  userminus: 'user-round-minus',
  trash: 'trash-2',
  friends: 'users',
  belloff: 'bell-off',
  micoff: 'mic-off',
  headphone: 'headphones',
  headphoneoff: 'headphone-off',
  volume: 'volume-2',
  volumeoff: 'volume-x',
}
const sameName =
  'wifi sun monitor info download save image check calendar clock link server ticket lock plus send flag trophy video ' +
  'zap moon menu list apple gift file search history settings compass copy play mail crown bell mic smile pin'
const brands = { windows: 'windows', qq: 'qq', wechat: 'weixin', alipay: 'alipay', steam: 'steam' }

interface IconSet {
  icons: Record<string, { body: string; width?: number; height?: number }>
  aliases?: Record<string, { parent: string }>
  width?: number
  height?: number
}

function iconSet(name: string): IconSet {
  const file = createRequire(import.meta.url).resolve(`@iconify-json/${name}/icons.json`)
  return JSON.parse(readFileSync(file, 'utf8'))
}

function glyph(set: IconSet, name: string) {
  const icon = set.icons[name] ?? set.icons[set.aliases?.[name]?.parent ?? '']
  if (!icon) throw new Error(`The icon set has no glyph "${name}"`)
  // More than two decimals would look the same, but enlarge the page's first script, which contains all icons.
  const body = icon.body.replaceAll(/(\.\d\d)\d+/g, '$1')
  return { body, width: icon.width ?? set.width ?? 16, height: icon.height ?? set.height ?? 16 }
}

/** Removes the attributes of the stroke. The component that draws the icons sets one line width for all of them. */
const bareShapes = (body: string) =>
  body
    .replaceAll(/ (?:fill="none"|stroke="currentColor"|stroke-(?:linecap|linejoin|width)="[^"]*")/g, '')
    .replace(/^<g>(.*)<\/g>$/, '$1')

const lucide = iconSet('lucide')
const fontAwesome = iconSet('fa6-brands')

const outlineNames = { ...Object.fromEntries(sameName.split(' ').map((name) => [name, name])), ...outline }
const outlineGlyphs = Object.entries(outlineNames).map(([key, name]) => [
  key,
  bareShapes(glyph(lucide, name).body),
])
const brandGlyphs = Object.entries(brands).map(([key, name]) => {
  const { body, width, height } = glyph(fontAwesome, name)
  return [key, { viewBox: `0 0 ${width} ${height}`, body }]
})

const table = (name: string, entries: unknown[][]) =>
  `export const ${name} = ${JSON.stringify(Object.fromEntries(entries), null, 2)} as const\n`

writeFileSync(
  path.join(root, 'renderer/ui/icon-glyphs.ts'),
  `// Made by scripts/icons.ts; change the tables there.
// Outlines: Lucide (ISC). Marks of other companies: Font Awesome Free (CC BY 4.0).

${table('outlineGlyphs', outlineGlyphs)}
${table('brandGlyphs', brandGlyphs)}`,
)
