// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { normalizeColor } from './colors'
import { hasRichTextContent } from './content'
import { richTextAssetUrl, safeLinkUrl, safeRichTextHref } from './links'
import { RichTextContent } from './RichTextContent'

const id = '0b7d5c1e-3f52-4c86-9a4d-8e21f6b7a390'
/**
 * The part before the letters has 18 characters, so this address has 2049, one more than allowed.
 * Cut to 2048, it must pass.
 */
const long = `https://x.example/${'a'.repeat(2031)}`

// Columns: the address, whether a message may link to it, whether a document may. The tab cases
// matter because a URL parser drops tabs: "java\tscript:" would turn into a script address.
// "#a\tb" shows that the character check also applies to places in the page.
test.each([
  ['https://x.example/a?b=1#c', true, true],
  ['mailto:me@x.example', false, true],
  ['#rules', false, true],
  ['javascript:alert(1)', false, false],
  ['https://me@x.example/', false, false],
  ['/relative', false, false],
  ['', false, false],
  ['https://x.example/a b', false, false],
  ['java\tscript:alert(1)', false, false],
  ['#a\tb', false, false],
  [long.slice(0, 2048), true, true],
  [long, false, false],
])('the address %s in a message: %s, in a document: %s', (text, inMessage, inDocument) => {
  expect(safeLinkUrl(text)).toBe(inMessage ? text : undefined)
  expect(safeRichTextHref(text)).toBe(inDocument ? text : undefined)
})

// Covers doubled short hex, padding of small channels (1 becomes "01"), the dropped opacity, a
// channel above 255, and "constructor", which a plain lookup in the table of names would find on
// the prototype.
test.each([
  ['#ABC', '#aabbcc'],
  [' Grey ', '#808080'],
  ['rgb(1, 20 ,255)', '#0114ff'],
  ['rgba(255, 0, 0, 50%)', '#ff0000'],
  ['rgba(255, 0, 0, .5)', '#ff0000'],
  ['rgb(256, 0, 0)', undefined],
  ['rgba(0, 0, 0, 0)', undefined],
  ['hsl(0, 0%, 0%)', undefined],
  ['constructor', undefined],
  ['#12345', undefined],
])('the colour %s', (text, expected) => {
  expect(normalizeColor(text)).toBe(expected)
})

// A slash at the end of the base isn't doubled, and "/" alone still gives an address that starts
// at the root. The bases with a second slash, a backslash or a tab do begin with "/", but could
// lead to another host.
test.each([
  ['/assets/', id, `/assets/${id}`],
  ['https://x.example/a', id.toUpperCase(), `https://x.example/a/${id.toUpperCase()}`],
  ['/', id, `/${id}`],
  ['ftp://x.example', id, undefined],
  ['//host/share', id, undefined],
  ['/\\host/share', id, undefined],
  ['/\t/host/share', id, undefined],
  ['/assets', '../secret', undefined],
])('an asset under %s', (base, asset, expected) => {
  expect(richTextAssetUrl(base, asset)).toBe(expected)
})

/**
 * `attrs` may be null, which `drawNode` treats like an empty object.
 */
const node = (type: string, attrs: object | null, ...content: unknown[]) => ({ type, attrs, content })
const text = (value: string, ...marks: object[]) => ({ type: 'text', text: value, marks })
/**
 * Goes through the component, so the tests also cover its check for the type "doc".
 */
const draw = (...content: unknown[]) =>
  mount(RichTextContent, { props: { document: node('doc', null, ...content), assetBase: '/assets' } })

// Level 9 is clamped to 6 and a missing level becomes 2. Unknown marks and refused links keep
// their text, while unknown nodes lose theirs, so "D" appears and "G" and "H" don't.
test('nodes and marks become elements; what is unknown or unsafe draws nothing', () => {
  const view = draw(
    node('heading', { level: 9, textAlign: 'center' }, text('A')),
    node('heading', null, text('B')),
    node(
      'paragraph',
      { textAlign: 'evil' },
      text('C', { type: 'bold' }, { type: 'link', attrs: { href: 'https://x.example/' } }),
      text('D', { type: 'link', attrs: { href: 'javascript:alert(1)' } }, { type: 'blink' }),
      text('E', { type: 'textStyle', attrs: { color: '#F00' } }),
    ),
    node('orderedList', { start: 3 }, node('listItem', null, text('F'))),
    node('script', null, text('G')),
    node('constructor', null, text('H')),
    null,
  )
  // Vue puts an empty comment where a child is null; these are removed before the comparison.
  expect(view.html({ raw: true }).replaceAll(/<!--.*?-->/g, '')).toBe(
    '<div class="rich-text"><h6 style="text-align: center;">A</h6><h2>B</h2>' +
      '<p><a href="https://x.example/" target="_blank" rel="noopener noreferrer"><strong>C</strong></a>D' +
      '<span style="color: #ff0000;">E</span></p><ol start="3"><li>F</li></ol></div>',
  )
})

test('tables scroll in their box and keep the widths of their columns', () => {
  const wide = { colspan: 3, colwidth: [100, 200], textAlign: 'right' }
  const view = draw(
    node('table', null, node('tableRow', null, node('tableCell', wide), node('tableHeader', null))),
  )
  // The spans 3 and 1 add up to 4 columns of 120 pixels.
  expect(view.get('table').attributes('style')).toBe('min-width: 480px;')
  // The cell's width is the sum of its `colwidth` entries, 100 + 200.
  expect(view.get('td').attributes()).toEqual({
    colspan: '3',
    rowspan: '1',
    style: 'text-align: right; width: 300px;',
  })
})

// 1536 bytes are 1.5 KB and round up to 2. A size of 0 leaves out the size and the dot.
test.each([
  [1536, '2 KB · 点击下载附件'],
  [3 * 1_048_576, '3.0 MB · 点击下载附件'],
  [0, '点击下载附件'],
])('an attachment of %i bytes', (sizeBytes, line) => {
  // The second attachment has an invalid id, so exactly one link may appear.
  const view = draw(node('attachment', { assetId: id, sizeBytes }), node('attachment', { assetId: 'x' }))
  expect(view.findAll('a').map((link) => link.attributes('href'))).toEqual([`/assets/${id}`])
  expect([view.get('strong').text(), view.get('small').text()]).toEqual(['赛事附件', line])
})

test('depth and size are limited', () => {
  let nested: object = text('deep')
  // Builds 39 quotes around the text. The document has depth 0, so quotes 1 to 32 are drawn, and
  // the rest is cut off with the text inside.
  for (let level = 0; level < 39; level++) nested = node('blockquote', null, nested)
  expect(draw(nested).findAll('blockquote')).toHaveLength(32)
  expect(draw(...Array.from({ length: 5000 }, () => node('hardBreak', null))).findAll('br')).toHaveLength(
    4000,
  )
})

// The fallback depends on the type "doc", not on whether there is text: a lone text node gets the
// fallback, a document without children stays empty.
test('without a document the fallback stands; an empty document shows nothing', () => {
  const show = (document: unknown) => mount(RichTextContent, { props: { document, fallback: '暂无' } }).text()
  expect([show(null), show(text('x')), show(node('doc', null))]).toEqual(['暂无', '暂无', ''])
})

// Text that is only white space doesn't count, but a picture counts by its type alone, even
// without attributes.
test.each([
  ['blank text', node('doc', null, node('paragraph', null, text(' '))), false],
  ['text', node('doc', null, node('paragraph', null, text('a'))), true],
  ['a picture', node('doc', null, node('image', null)), true],
  ['nothing', null, false],
])('content of a document with %s', (_case, document, expected) => {
  expect(hasRichTextContent(document)).toBe(expected)
})
