/*
 * Turns the JSON of a rich-text document into Vue nodes. `drawNode` picks an element by the node's
 * type and calls itself for the children, while text nodes go to `drawText`, which wraps the
 * string in its marks. Nothing in the data is taken on trust: element names come from fixed
 * tables, numbers are clamped, and addresses and colours pass through the helpers of `links` and
 * `colors`. What fails a check is left out or replaced by a default, so a bad part doesn't stop
 * the rest from being drawn.
 */
import { h, type VNodeChild } from 'vue'
import { normalizeColor } from './colors'
import { isRecord, listOf } from './content'
import { richTextAssetUrl, safeRichTextHref } from './links'

/**
 * Limits for one document: `mostChildren` counts per node and `mostMarks` per text, so neither is
 * a total for the whole document.
 */
const deepest = 32
const mostChildren = 4000
const mostMarks = 8
const megabyte = 1_048_576

type Attributes = Record<string, unknown>

const newWindow = { target: '_blank', rel: 'noopener noreferrer' }

/** Returns a whole number from 1 to `highest`. The fallback replaces 0 and values that are no number. */
const clamped = (value: unknown, fallback: number, highest: number) =>
  Math.min(highest, Math.max(1, Math.trunc(Number(value)) || fallback))

const plainElements: Record<string, string> = {
  paragraph: 'p',
  bulletList: 'ul',
  orderedList: 'ol',
  listItem: 'li',
  blockquote: 'blockquote',
  tableRow: 'tr',
  tableCell: 'td',
  tableHeader: 'th',
}

/** Draws a node that other people wrote. Returns null for unknown kinds and for nodes that are nested too deeply. */
export function drawNode(node: unknown, assetBase: string, depth = 0): VNodeChild {
  // The document itself has depth 0, so 32 levels below it are drawn and the 33rd gives null.
  if (!isRecord(node) || depth > deepest) return null
  const attributes = isRecord(node.attrs) ? node.attrs : {}
  // A function, so that kinds which show no children, such as images and unknown nodes, don't walk
  // through them.
  const children = () =>
    listOf(node.content)
      .slice(0, mostChildren)
      .map((child) => drawNode(child, assetBase, depth + 1))

  switch (node.type) {
    case 'doc':
      return children()
    case 'text':
      return drawText(node)
    case 'hardBreak':
      return h('br')
    case 'horizontalRule':
      return h('hr')
    case 'heading':
      return h(`h${clamped(attributes.level, 2, 6)}`, { style: alignment(attributes) }, children())
    case 'table':
      return h(
        'div',
        // A wide table scrolls in this element, which can then get the keyboard focus. Screen readers read its label.
        { class: 'rich-text-table', role: 'region', 'aria-label': '表格' },
        h('table', { style: { minWidth: `${tableWidth(node)}px` } }, h('tbody', children())),
      )
    case 'image':
    case 'attachment': {
      const address = richTextAssetUrl(assetBase, attributes.assetId)
      if (!address) return null
      return node.type === 'image' ? drawImage(address, attributes) : drawAttachment(address, attributes)
    }
  }
  // `Object.hasOwn` keeps inherited names out: a node of type "constructor" would otherwise find a
  // function here. An unknown node disappears together with its children.
  const tag =
    typeof node.type === 'string' && Object.hasOwn(plainElements, node.type) && plainElements[node.type]
  return tag ? h(tag, elementAttributes(tag, attributes), children()) : null
}

/**
 * The first mark becomes the innermost element: bold followed by link gives a link around
 * `strong`. Each step wraps the result of the previous one.
 */
function drawText(node: Record<string, unknown>): VNodeChild {
  const text: VNodeChild = typeof node.text === 'string' ? node.text : ''
  return listOf(node.marks)
    .slice(0, mostMarks)
    .reduce<VNodeChild>((inner, mark) => (isRecord(mark) ? drawMark(mark, inner) : inner), text)
}

const markElements: Record<string, string> = {
  bold: 'strong',
  italic: 'em',
  underline: 'u',
  strike: 's',
  code: 'code',
}

/**
 * A mark that is unknown or has a bad address or colour returns `inner` as it is, so the text
 * stays and only the decoration is lost.
 */
function drawMark(mark: Record<string, unknown>, inner: VNodeChild): VNodeChild {
  const attributes = isRecord(mark.attrs) ? mark.attrs : {}
  if (mark.type === 'link') {
    const href = safeRichTextHref(attributes.href)
    return href ? h('a', { href, ...newWindow }, [inner]) : inner
  }
  if (mark.type === 'textStyle') {
    const color = normalizeColor(attributes.color)
    return color ? h('span', { style: { color } }, [inner]) : inner
  }
  const tag =
    typeof mark.type === 'string' && Object.hasOwn(markElements, mark.type) && markElements[mark.type]
  return tag ? h(tag, [inner]) : inner
}

/**
 * Returns an empty object for unknown values, which callers can use as a style or spread into one.
 */
function alignment({ textAlign }: Attributes) {
  const isKnown = ['left', 'center', 'right', 'justify'].includes(textAlign as string)
  return isKnown ? { textAlign: textAlign as 'left' } : {}
}

function elementAttributes(tag: string, attributes: Attributes) {
  const style = alignment(attributes)
  if (tag === 'ol') return { start: clamped(attributes.start, 1, 9999), style }
  if (tag !== 'td' && tag !== 'th') return { style }
  const widths = listOf(attributes.colwidth)
  // One bad entry discards all widths of the cell. The check for an empty list is needed because
  // `every` accepts it, and the `reduce` below has no initial value and would throw.
  const isSized =
    widths.length > 0 &&
    widths.length <= 20 &&
    widths.every((width) => typeof width === 'number' && width >= 32 && width <= 1600)
  return {
    colspan: clamped(attributes.colspan, 1, 20),
    rowspan: clamped(attributes.rowspan, 1, 20),
    style: isSized
      ? { ...style, width: `${(widths as number[]).reduce((sum, width) => sum + width)}px` }
      : style,
  }
}

/**
 * Counts columns in the first row only, adding up `colspan`. Cells that span 3 and 1 columns make
 * 4, which gives 480 pixels; a table without rows gets the minimum of 240.
 */
function tableWidth(table: Record<string, unknown>): number {
  const [firstRow] = listOf(table.content)
  const cells = isRecord(firstRow) ? listOf(firstRow.content) : []
  const columns = cells.reduce<number>(
    (sum, cell) => sum + clamped(isRecord(cell) && isRecord(cell.attrs) ? cell.attrs.colspan : 1, 1, 20),
    0,
  )
  return Math.max(240, 120 * columns)
}

function drawImage(src: string, { alt }: Attributes) {
  // `loading` is set before `src`: an image with only an address would start its download immediately.
  const image = { loading: 'lazy', decoding: 'async', alt: typeof alt === 'string' ? alt : '', src }
  return h('figure', h('img', image))
}

function drawAttachment(href: string, { name, sizeBytes }: Attributes) {
  const size = typeof sizeBytes === 'number' && sizeBytes > 0 ? `${fileSize(sizeBytes)} · ` : ''
  return h('a', { class: 'rich-text-attachment', href, ...newWindow }, [
    h(
      'svg',
      { viewBox: '0 0 24 24', 'aria-hidden': 'true' },
      h('path', { d: 'M12 4v11m-5-5 5 5 5-5M5 20h14' }),
    ),
    h('strong', typeof name === 'string' && name ? name : '赛事附件'),
    h('small', `${size}点击下载附件`),
  ])
}

/**
 * Kilobytes are rounded up, so 1536 bytes show as "2 KB"; from one megabyte on, there is one
 * decimal place.
 */
const fileSize = (bytes: number) =>
  bytes >= megabyte ? `${(bytes / megabyte).toFixed(1)} MB` : `${Math.max(1, Math.ceil(bytes / 1024))} KB`
