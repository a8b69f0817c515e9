import { mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { TestRunner, type RunnerTestCase } from 'vitest'
import type { Shell } from '../dev/shell/launch'
import { root } from './root'

async function keepPage(page: Page, file: string) {
  const [messages, errors] = await Promise.all([page.consoleMessages(), page.pageErrors()])
  const lines = [...messages.map((message) => `${message.type()}: ${message.text()}`), ...errors.map(String)]
  await writeFile(`${file}.log`, [page.url(), ...lines, ''].join('\n'))
  await page.screenshot({ path: `${file}.png`, timeout: 5_000 })
}

async function keepClient(shell: Shell, file: string) {
  await writeFile(`${file}-main.log`, shell.output())
  const browser = await chromium.connectOverCDP(await shell.desktop.debugAddress(), { timeout: 5_000 })
  const pages = browser.contexts().flatMap((context) => context.pages())
  await Promise.allSettled(pages.map((page, index) => keepPage(page, `${file}-window${index + 1}`)))
  await browser.close()
}

/** Saves pictures and logs of a failed test's clients, before the test's own hooks stop these clients. */
export default class extends TestRunner {
  async onTaskFinished({ file, name, result }: RunnerTestCase) {
    const test = name.replace(/[^\p{L}\p{N}]+/gu, '-').slice(0, 80)
    const folder = path.join(root, '.dev/failed', path.basename(file.name, '.test.ts'), test)
    await rm(folder, { recursive: true, force: true })
    if (result?.state !== 'fail') return
    // An import at the top would load another instance of this module than the one that the test's file uses.
    const { running } = await import('../dev/shell/launch')
    if (running.size === 0) return
    await mkdir(folder, { recursive: true })
    const clients = [...running].map((shell, index) =>
      keepClient(shell, path.join(folder, `client${index + 1}`)),
    )
    await Promise.allSettled(clients)
    console.error(`What the client showed and wrote: ${path.relative(root, folder)}`)
  }
}
