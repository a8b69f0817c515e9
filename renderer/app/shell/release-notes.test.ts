// @vitest-environment node
import { chromium, type Browser, type Page } from 'playwright-core'
import { rolldown } from 'rolldown'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../../scripts/browser.mjs'

declare global {
  var notes: { renderReleaseNotes: (markdown: string) => string }
}

let browser: Browser
let page: Page

// The sanitiser leans on the browser's own parser; a simulated page lets through what a real one does not.
beforeAll(async () => {
  const bundle = await rolldown({
    input: new URL('release-notes.ts', import.meta.url).pathname,
    moduleTypes: { '.css': 'empty' },
    transform: { define: { 'process.env.NODE_ENV': '"production"' } },
  })
  const { output } = await bundle.generate({ format: 'iife', name: 'notes' })
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
  page = await browser.newPage()
  await page.addScriptTag({ content: output[0].code })
}, 30_000)
afterAll(() => browser?.close())

test.each([
  ['blank', ' \n', ''],
  ['a line break counts', '# 新\n\n甲\n乙', '<h1>新</h1>\n<p>甲<br>乙</p>'],
  [
    'a link opens outside the client',
    '[看](https://x.example/)',
    '<p><a href="https://x.example/" target="_blank" rel="noopener noreferrer">看</a></p>',
  ],
  ['an address that runs code is none', '[看](javascript:f())', '<p><a>看</a></p>'],
  ['pictures disappear', '甲 ![乙](https://x.example/a.png)', '<p>甲 </p>'],
  [
    'markup cannot act',
    '<b onclick="f()" style="top:0" data-x="1">甲</b><script>f()</script><button>乙</button>',
    '<p><b>甲</b>乙</p>',
  ],
])('%s', async (_case, markdown, html) => {
  expect(await page.evaluate((text) => notes.renderReleaseNotes(text), markdown)).toBe(html)
})
