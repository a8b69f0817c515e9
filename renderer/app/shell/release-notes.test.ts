// @vitest-environment node
import path from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { rolldown } from 'rolldown'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../../scripts/browser.mjs'

declare global {
  var notes: { renderReleaseNotes: (markdown: string) => string }
}

// True if the Windows build of Node.js runs on another system, where it finds no browser. Every Windows has one.
const lacksBrowser = process.platform === 'win32' && !findBrowser()

let browser: Browser
let page: Page

// The sanitiser uses the browser's own HTML parser. A simulated page would let unsafe markup through that a real
// browser removes.
beforeAll(async () => {
  const bundle = await rolldown({
    input: path.join(import.meta.dirname, 'release-notes.ts'),
    moduleTypes: { '.css': 'empty' },
    transform: { define: { 'process.env.NODE_ENV': '"production"' } },
  })
  const { output } = await bundle.generate({ format: 'iife', name: 'notes' })
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
  page = await browser.newPage()
  await page.addScriptTag({ content: output[0].code })
}, 30_000)
afterAll(() => browser?.close())

const harmless =
  '<dl><dt><mark>甲</mark></dt><dd><details open=""><summary>乙</summary>丙</details></dd></dl>'

test.skipIf(lacksBrowser).each([
  ['blank', ' \n', ''],
  ['a line break counts', '# 新\n\n甲\n乙', '<h1>新</h1>\n<p>甲<br>乙</p>'],
  [
    'a link opens outside the client',
    '[看](https://x.example/)',
    '<p><a href="https://x.example/" target="_blank" rel="noopener noreferrer">看</a></p>',
  ],
  ['an address that runs code is none', '[看](javascript:f())', '<p><a>看</a></p>'],
  [
    'only the web and mail have addresses',
    '[甲](//host/share/a.html) [乙](../a.html) [丙](#/profile) [丁](mailto:a@x.example)',
    '<p><a>甲</a> <a>乙</a> <a>丙</a> <a href="mailto:a@x.example" target="_blank" rel="noopener noreferrer">丁</a></p>',
  ],
  [
    'nothing but a link leads anywhere, and nothing loads',
    '<area class="rich-text-attachment" href="//host/a.html"><video poster="//host/a.png"></video>' +
      '<b class="page" id="app" href="https://x.example/" background="//host/a.png">甲</b>',
    '<p><b>甲</b></p>',
  ],
  [
    'a table stays one',
    '| 甲 |\n| -: |',
    '<table>\n<thead>\n<tr>\n<th align="right">甲</th>\n</tr>\n</thead>\n</table>',
  ],
  ['harmless markup keeps its shape', harmless, harmless],
  ['nested a thousand deep', `${'> '.repeat(1000)}甲`, `<p>${'&gt; '.repeat(1000)}甲</p>`],
  ['pictures disappear', '甲 ![乙](https://x.example/a.png)', '<p>甲 </p>'],
  [
    'markup cannot act',
    '<b onclick="f()" style="top:0" data-x="1">甲</b><script>f()</script><button>乙</button>',
    '<p><b>甲</b>乙</p>',
  ],
])('%s', async (_case, markdown, html) => {
  expect(await page.evaluate((text) => notes.renderReleaseNotes(text), markdown)).toBe(html)
})
