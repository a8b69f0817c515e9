import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 90_000 })

let client: Client
beforeAll(async () => {
  client = await startClient()
})
afterAll(() => client.stop())

declare global {
  var leftPages: Record<string, WeakRef<Element>>
}

test('nothing of a page stays in memory once the user has left it', async () => {
  const page = await client.signIn()
  await page.evaluate(() => (globalThis.leftPages = {}))
  for (const address of ['/clubs', '/lobby', '/growth', '/leaderboard', '/profile', '/support']) {
    await page.evaluate((hash) => (location.hash = hash), `#${address}`)
    await page.waitForFunction((name) => {
      const shown = document.querySelector('.page')
      // The previous page stays in the document until the next one is loaded, and must not be taken for it.
      if (!shown || Object.values(leftPages).some((left) => left.deref() === shown)) return false
      leftPages[name] = new WeakRef(shown)
      return true
    }, address)
  }
  const devtools = await page.context().newCDPSession(page)
  async function findKept() {
    await devtools.send('HeapProfiler.collectGarbage')
    return page.evaluate(() => Object.keys(leftPages).filter((name) => leftPages[name]!.deref()))
  }
  // A picture keeps its page in memory until it is loaded, and the browser may delay that by 20 s.
  await expect.poll(findKept, { timeout: 45_000 }).toEqual(['/support'])
})
