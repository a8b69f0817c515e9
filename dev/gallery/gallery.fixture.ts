import path from 'node:path'
import { chromium } from 'playwright-core'
import { createServer } from 'vite'
import { findBrowser } from '../../scripts/browser.mjs'

/** Starts the gallery's server and a blank page of 1000 × 800 px. Each test file passes a `name` of its own. */
export async function startGallery(name: string) {
  const server = await createServer({
    configFile: path.join(import.meta.dirname, 'vite.config.ts'),
    // If two servers shared a cache, each would replace the prepared libraries that the other's pages use.
    cacheDir: path.join(import.meta.dirname, `../../node_modules/.vite/gallery-${name}`),
    // A file that is saved during a test must not reload the page.
    server: { port: 0, watch: null },
  })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  const page = await browser.newPage({ viewport: { width: 1000, height: 800 }, reducedMotion: 'reduce' })
  // The server compiles the page while it loads for the first time: a busy machine needs more than half a minute.
  page.setDefaultNavigationTimeout(120_000)
  return {
    page,
    address: `${server.resolvedUrls!.local[0]}kit.html`,
    async stop() {
      await browser.close()
      await server.close()
    },
  }
}

export type Gallery = Awaited<ReturnType<typeof startGallery>>
