import { expect, onTestFinished, test } from 'vitest'
import { root } from '../scripts/root'
import { startClient } from './client'

test('a run from the repository registers the application for its links, not one of its switches', async () => {
  const client = await startClient()
  onTestFinished(client.stop)
  await expect.poll(() => client.desktop.schemeCommand('vostrala')).toEqual([process.execPath, root])
})

test('the local platform is reached on a machine with a proxy', async () => {
  const proxy = 'http://127.0.0.1:9'
  const client = await startClient({ env: { all_proxy: proxy, https_proxy: proxy, no_proxy: '' } })
  onTestFinished(client.stop)
  const page = await client.signIn()
  expect(await page.getByRole('navigation', { name: '主导航' }).isVisible()).toBe(true)
})
