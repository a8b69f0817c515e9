// `npm run pictures`: takes the README's pictures again from the built client, into docs/.
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { root } from '../scripts/root'
import { startClient } from '../tests/client'
import { teammates } from './platform'

const target = path.join(root, 'docs')
await mkdir(target, { recursive: true })

async function take(page: Page, name: string) {
  // Waits until images have faded in, and notices about the last action are gone.
  await page.waitForTimeout(4000)
  await page.screenshot({ path: path.join(target, `${name}.jpg`), type: 'jpeg', quality: 72 })
}

const client = await startClient({ platform: 'win32', withHelper: true })
try {
  const { controls, accounts } = client.platform
  const host = teammates[0]!.userId
  const { id } = controls.teammates.createRoom(host, { title: '今晚开岛，差两个' })
  for (const { userId } of teammates.slice(1, 5)) controls.teammates.join(id, userId)
  // Without this empty list, the client would ask how the last room was, and the question would cover a corner.
  controls.next.garble('GET /rooms/pending-ratings', { body: '{"items":[]}' }, Infinity)

  const page = await client.page()
  await page.setViewportSize({ width: 1280, height: 800 })
  await client.signIn(accounts[0])
  await take(page, 'events')
  await page.getByRole('link', { name: '野球场', exact: true }).click()
  await take(page, 'lobby')

  await page.evaluate((room) => (location.hash = `#/room/${room}`), id)
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  await take(page, 'room')

  await page.getByRole('button', { name: '新手引导' }).click()
  await page.getByRole('button', { name: '下一步' }).click()
  await take(page, 'tour')
} finally {
  await client.stop()
}
