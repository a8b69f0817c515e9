import { readFile } from 'node:fs/promises'
import { gzipSync } from 'node:zlib'
import type { Page } from 'playwright-core'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000 })

test('the script that the page starts with stays under 145 KB compressed', async () => {
  const page = new URL('../out/renderer/index.html', import.meta.url)
  const scripts = [...(await readFile(page, 'utf8')).matchAll(/(?:src|href)="([^"]+\.js)"/g)]
  const files = await Promise.all(scripts.map(([, name]) => readFile(new URL(name!, page))))
  expect(files).not.toEqual([])
  expect(files.reduce((bytes, file) => bytes + gzipSync(file).length, 0)).toBeLessThan(145_000)
})

describe('the frame', () => {
  let client: Client
  afterEach(() => client.stop())

  const link = (page: Page, name: string) =>
    page.getByRole('navigation', { name: '主导航' }).getByRole('link', { name })

  test('starts although the server never names its features or its events', async () => {
    client = await startClient()
    await client.signIn()
    client.platform.controls.next.hang('GET /public/features', 99)
    client.platform.controls.next.hang('GET /events', 99)
    await client.restart()
    const page = await client.page()
    await link(page, '俱乐部').waitFor()
    await expect.poll(() => page.title()).toBe('热门活动 · 沃斯拉')
  })

  test('loads a view when it is entered, keeps its scroll offset, and leads back to it after a sign-out', async () => {
    client = await startClient()
    const { accounts, controls } = client.platform
    const page = await client.page()
    const complaints: string[] = []
    page.on('pageerror', (error) => complaints.push(String(error)))
    page.on('console', (line) => line.type() === 'warning' && complaints.push(line.text()))
    const loaded: string[] = []
    page.on('request', (request) => loaded.push(request.url()))
    await client.signIn()
    // This notice must be there first, because it would move the page and change its offset.
    await page.getByText('方块冬季杯开始报名').waitFor()
    await page.addStyleTag({ content: '.page::after { content: ""; display: block; height: 300vh }' })
    const shown = page.locator('.page')
    const visit = async (name: string) => {
      await link(page, name).click()
      await shown.getByText(name).waitFor()
    }
    const offset = () => shown.evaluate(({ scrollTop }) => scrollTop)

    expect(loaded.join()).not.toContain('LobbyView')
    await visit('野球场')
    expect(loaded.join()).toContain('LobbyView')
    // The rooms must be there first, because they make the page longer.
    await shown.getByRole('article').first().waitFor()
    await shown.evaluate((element) => element.scrollTo(0, 300))
    await visit('我的成长')
    expect(await offset()).toBe(0)
    await visit('野球场')
    await expect.poll(offset).toBe(300)

    // When the notice disappears, the page has more room. It must still be scrolled to its end.
    await shown.evaluate((element) => element.scrollTo(0, element.scrollHeight))
    const end = await offset()
    await page.getByRole('button', { name: '知道了' }).click()
    await expect.poll(offset).toBeLessThan(end)
    expect(
      await shown.evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop),
    ).toBeLessThan(2)

    await vi.waitFor(() => expect(controls.isConnected(accounts[0]!.userId)).toBe(true), 15_000)
    controls.revoke(accounts[0]!.userId)
    await page.waitForURL(/#\/login\?redirect=\/lobby/)
    await page.getByRole('button', { name: '切换账号' }).click()
    await client.signIn()
    await shown.getByText('野球场').waitFor()
    expect(await offset()).toBe(0)
    expect(complaints).toEqual([])
  })

  test('takes the host of a gathering to its room', async () => {
    client = await startClient()
    const { accounts, controls } = client.platform
    const { userId } = accounts[0]!
    const page = await client.signIn()
    await vi.waitFor(() => expect(controls.isConnected(userId)).toBe(true), 15_000)
    controls.push(userId, { type: 'push.gathering.host', room_id: 7 })
    await page.waitForURL('**#/room/7')
  })
})
