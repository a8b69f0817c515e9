/*
 * Checks `renderMarkdown` in a real Chromium page. Before the tests, `markdown.ts` and what it
 * imports are bundled into one script and added to an empty page, where its exports appear as the
 * global `richtext`. The tests then send Markdown into that page and compare the HTML string that
 * comes back. They share one page, which works because rendering leaves nothing behind in it.
 */
import path from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { rolldown } from 'rolldown'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../scripts/browser.mjs'

/**
 * Types the global for the callbacks of `page.evaluate`, which run in the page. It has to be
 * `var`, since `let` and `const` don't become properties of `globalThis`.
 */
declare global {
  var richtext: { renderMarkdown: (text: string) => string }
}

// These tests need a browser. Windows always has one, but its Node.js may run on another system, where none is found.
const lacksBrowser = process.platform === 'win32' && !findBrowser()

let browser: Browser
let page: Page

// The sanitiser uses the browser's own HTML parser. A simulated page would let unsafe markup through that a real
// browser removes.
beforeAll(async () => {
  const bundle = await rolldown({ input: path.join(import.meta.dirname, 'markdown.ts') })
  // The name must match the global declared above, because the "iife" format assigns the module's
  // exports to a variable of that name.
  const { output } = await bundle.generate({ format: 'iife', name: 'richtext' })
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
  page = await browser.newPage()
  await page.addScriptTag({ content: output[0].code })
}, 30_000)
// `browser` is still unset if bundling or launching failed, hence the `?.`.
afterAll(() => browser?.close())

/**
 * Expects `href` and `text` as they appear in HTML, with "&" already written as "&amp;".
 */
const safeLink = (href: string, text: string) =>
  `<a href="${href}" target="_blank" rel="noopener noreferrer">${text}</a>`

/**
 * Far beyond the 32 levels that the lexer allows, so the expected result is the unchanged source
 * in one paragraph.
 */
const deepEmphasis = `${'**'.repeat(1000)}a${'**'.repeat(1000)}`

test.skipIf(lacksBrowser).each([
  ['blank', ' \n ', ''],
  ['formatting and line breaks', '**a**\nb ~~c~~', '<p><strong>a</strong><br>b <del>c</del></p>'],
  ['markup is text', '<b onclick=x>a</b> & &lt;', '<p>&lt;b onclick=x&gt;a&lt;/b&gt; &amp; &amp;lt;</p>'],
  ['a leading ">" is text', '> a', '<p>&gt; a</p>'],
  ['code to the letter', '`a && b < c`', '<p><code>a &amp;&amp; b &lt; c</code></p>'],
  [
    'a block of code to the letter',
    '```sh\na && b > c\n&amp;\n```',
    '<pre><code>a &amp;&amp; b &gt; c\n&amp;amp;\n</code></pre>',
  ],
  ['a list in a list', '- - a', '<ul>\n<li><ul>\n<li>a</li>\n</ul>\n</li>\n</ul>'],
  ['lists a thousand deep', `${'- '.repeat(1000)}<b>\nc`, `<p>${'- '.repeat(1000)}&lt;b&gt;<br>c</p>`],
  ['emphasis a thousand deep', deepEmphasis, `<p>${deepEmphasis}</p>`],
  ['headings lose their look', '# a', 'a'],
  ['pictures disappear', 'a ![x](https://x.example/a.png)', '<p>a </p>'],
  ['check boxes disappear', '- [x] a', '<ul>\n<li> a</li>\n</ul>'],
  [
    'a web link',
    '[a](https://x.example/?a=1&b=2)',
    `<p>${safeLink('https://x.example/?a=1&amp;b=2', 'a')}</p>`,
  ],
  [
    'a bare address',
    'https://x.example/?a=1&b=2',
    `<p>${safeLink('https://x.example/?a=1&amp;b=2', 'https://x.example/?a=1&amp;b=2')}</p>`,
  ],
  ['a script link', '[a](javascript:alert(1))', '<p><a>a</a></p>'],
  ['a data link', '[a](data:text/html,x)', '<p><a>a</a></p>'],
  ['a link with a name and a password', '[a](https://me:x@x.example/)', '<p><a>a</a></p>'],
  ['a mail address', 'me@x.example', '<p><a>me@x.example</a></p>'],
])('%s', async (_case, text, html) => {
  expect(await page.evaluate((source) => globalThis.richtext.renderMarkdown(source), text)).toBe(html)
})

// Angle brackets are escaped before parsing, so the address is followed directly by "&gt;", which
// must not become part of the link.
test.skipIf(lacksBrowser)('a bare address in angle brackets leads where it says', async () => {
  const html = await page.evaluate(() => globalThis.richtext.renderMarkdown('see <https://x.example/a>'))
  expect(html).toContain('href="https://x.example/a"')
})

// The header has 250 columns, and each of the 250 rows has one empty cell and one "b". Filled up,
// the rows would hold 62,500 cells. Table tags are removed, so text and white space remain; the
// length limit fails if the empty cells leave their white space behind.
test.skipIf(lacksBrowser)('a table keeps its text, and its empty cells cost nothing', async () => {
  const table = `${'|a'.repeat(250)}\n${'|-'.repeat(250)}\n${'||b\n'.repeat(250)}`
  const html = await page.evaluate((source) => globalThis.richtext.renderMarkdown(source), table)
  expect(html.split(/\s+/).join('')).toBe('a'.repeat(250) + 'b'.repeat(250))
  expect(html.length).toBeLessThan(2 * table.length)
})
