interface TextSegment {
  text: string
  href?: string
}

const RUN = /https?:\/\/[^\s<>"'`]+/gi
const PUNCTUATION = '.,!?;:，。！？；：、）》】」』'
const BRACKETS = [
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
] as const

function isWebUrl(text: string): boolean {
  if (!URL.canParse(text)) return false
  const { protocol, host } = new URL(text)
  return (protocol === 'http:' || protocol === 'https:') && host !== ''
}

/** Removes the punctuation and the closing brackets at the end that belong to the sentence and not to the link. */
function trimRun(run: string): string {
  let link = run
  while (PUNCTUATION.includes(link.at(-1)!)) link = link.slice(0, -1)
  for (const [open, close] of BRACKETS) {
    let surplus = link.split(close).length - link.split(open).length
    while (surplus-- > 0 && link.endsWith(close)) link = link.slice(0, -1)
  }
  return link
}

function splitLinks(text: string): TextSegment[] {
  const segments: TextSegment[] = []
  let cursor = 0
  for (const { 0: run, index } of text.matchAll(RUN)) {
    const link = trimRun(run)
    if (!isWebUrl(link)) continue
    segments.push({ text: text.slice(cursor, index) }, { text: link, href: link })
    cursor = index + link.length
  }
  return [...segments, { text: text.slice(cursor) }].filter((segment) => segment.text)
}

/** Splits a text into links and other text. `offsets` say where `claimUrl` is, because words may directly follow it. */
export function splitRewardContent(text: string, claimUrl = '', offsets?: readonly number[]): TextSegment[] {
  const segments: TextSegment[] = []
  let cursor = 0
  for (const offset of (isWebUrl(claimUrl) && offsets) || []) {
    if (!Number.isInteger(offset) || offset < cursor || !text.startsWith(claimUrl, offset)) continue
    segments.push(...splitLinks(text.slice(cursor, offset)), { text: claimUrl, href: claimUrl })
    cursor = offset + claimUrl.length
  }
  return [...segments, ...splitLinks(text.slice(cursor))]
}
