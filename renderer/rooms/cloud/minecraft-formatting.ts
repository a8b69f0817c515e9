import type { CSSProperties } from 'vue'

type MinecraftStyle = Pick<CSSProperties, 'color' | 'fontWeight' | 'fontStyle'> & { textDecoration?: string }

const colors: Record<string, string> = {
  0: '#000000',
  1: '#0000aa',
  2: '#00aa00',
  3: '#00aaaa',
  4: '#aa0000',
  5: '#aa00aa',
  6: '#ffaa00',
  7: '#aaaaaa',
  8: '#555555',
  9: '#5555ff',
  a: '#55ff55',
  b: '#55ffff',
  c: '#ff5555',
  d: '#ff55ff',
  e: '#ffff55',
  f: '#ffffff',
}

function decorated(style: MinecraftStyle, added: string): MinecraftStyle {
  const lines = ['underline', 'line-through'].filter(
    (line) => line === added || style.textDecoration?.includes(line),
  )
  return { ...style, textDecoration: lines.join(' ') }
}

function restyled(style: MinecraftStyle, code: string): MinecraftStyle {
  if (colors[code]) return { color: colors[code] }
  if (code === 'l') return { ...style, fontWeight: 'bold' }
  if (code === 'o') return { ...style, fontStyle: 'italic' }
  if (code === 'n') return decorated(style, 'underline')
  if (code === 'm') return decorated(style, 'line-through')
  // "k" makes a text scrambled in the game. Here the text stays readable.
  return code === 'r' ? {} : style
}

/** Splits a server's text at its formatting codes, into segments with their styles. */
export function parseMinecraftFormatting(text: string): { text: string; style: MinecraftStyle }[] {
  let style: MinecraftStyle = {}
  // Even pieces are texts, odd pieces are the codes between them.
  return text.split(/[§&]([0-9a-fk-or])/i).flatMap((piece, index) => {
    if (index % 2 === 0) return piece ? [{ text: piece, style }] : []
    style = restyled(style, piece.toLowerCase())
    return []
  })
}
