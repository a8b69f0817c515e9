import { cp, mkdtemp } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { build, mergeConfig } from 'vite'
import { root } from '../../scripts/root'

const shopPage = path.join(import.meta.dirname, 'ShopPage.vue')

/** A copy of the built client in which the shop page stands in for the personal centre and the clubs page. */
export async function buildShopClient(): Promise<string> {
  const application = await mkdtemp(path.join(os.tmpdir(), 'vostrala-shop-'))
  for (const part of ['package.json', 'resources', 'out/main', 'out/bridge'])
    await cp(path.join(root, part), path.join(application, part), { recursive: true })

  const { NODE_ENV } = process.env
  // The test runner's own value would make it a development build.
  process.env.NODE_ENV = 'production'
  const { default: pages } = await import('../../vite.config')
  await build(
    mergeConfig(pages, {
      configFile: false,
      logLevel: 'error',
      resolve: { alias: [{ find: /^.*\/(Profile|Clubs)View\.vue$/, replacement: shopPage }] },
      build: { outDir: path.join(application, 'out/renderer'), sourcemap: false },
    }),
  ).finally(() => (process.env.NODE_ENV = NODE_ENV))
  return application
}
