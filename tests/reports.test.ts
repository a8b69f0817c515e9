import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { drawPng } from '../dev/platform/pictures/png'
import { startClient, type Client } from './client'

let client: Client
afterEach(() => client.stop())

const soon = <T>(check: () => T) => vi.waitFor(check, 15_000)
const go = (page: Page, path: string) => page.evaluate((hash) => void (location.hash = hash), path)

test('what the page and the main process throw is reported once each, without passwords and tokens', async () => {
  client = await startClient()
  const { userId } = client.platform.accounts[0]!
  const { errors } = client.platform.controls.telemetry
  const page = await client.signIn()
  const token = await page.evaluate(
    async () => (await (window as unknown as { vostrala: MainWindowBridge }).vostrala.prefs.get()).token!,
  )
  await go(page, '/join/ABCD?pwd=hunter2')
  await page.getByRole('link', { name: '去野球场' }).waitFor()

  // While the page reports an error, it drops all others. The report has arrived when the next request is answered.
  const fail = (message: string) =>
    page.evaluate(async (message) => {
      const error = new Error(message, { cause: 'GET /a?access_token=abc123&page=2' })
      reportError(Object.assign(error, { stack: `Error\n    at start (${document.scripts[0]!.src}:1:1)` }))
      await (window as unknown as { vostrala: MainWindowBridge }).vostrala.prefs.get()
    }, message)
  await fail(`first ${token}`)
  await fail(`first ${token}`)
  await fail('second')
  await soon(() => expect(errors).toHaveLength(2))
  await client.evaluate((_shell, token) => {
    const [stack] = Object.keys(globalThis.vostralaDebugIds!)
    void Promise.reject(Object.assign(new Error(`main ${token}`), { stack }))
  }, token)
  await soon(() => expect(errors).toHaveLength(3))

  const about = (value: string) => errors.filter((event) => JSON.stringify(event.exception).includes(value))
  expect(about('"first [REDACTED]"')).toMatchObject([
    {
      tags: { where: 'renderer', device_id: expect.any(String) },
      user: { id: String(userId) },
      request: { url: expect.stringContaining('#/join/ABCD?pwd=[REDACTED]') },
      exception: {
        values: [
          { value: 'GET /a?access_token=[REDACTED]&page=2' },
          { mechanism: { type: 'onerror', handled: false } },
        ],
      },
      debug_meta: { images: [{ code_file: expect.stringContaining('/assets/main-') }] },
      breadcrumbs: {
        values: expect.arrayContaining([
          expect.objectContaining({ category: 'navigation', message: '/join/ABCD' }),
          expect.objectContaining({ category: 'http' }),
        ]),
      },
    },
  ])
  expect(about('"main [REDACTED]"')).toMatchObject([
    {
      tags: { where: 'main:promise' },
      debug_meta: { images: expect.arrayContaining([expect.objectContaining({ type: 'sourcemap' })]) },
    },
  ])
  for (const secret of [token, 'hunter2', 'abc123']) expect(JSON.stringify(errors)).not.toContain(secret)
})

interface ReplayNode {
  tagName?: string
  attributes?: Record<string, unknown>
  childNodes?: ReplayNode[]
}

/** Returns all nodes of a replay: those in its snapshots, and those that were added later. */
function nodesOf(value: unknown): ReplayNode[] {
  if (typeof value !== 'object' || value === null) return []
  return [...('tagName' in value ? [value as ReplayNode] : []), ...Object.values(value).flatMap(nodesOf)]
}

test('pages are counted by their patterns; a replay shows neither what was typed nor a secret', async () => {
  client = await startClient()
  const { accounts, controls } = client.platform
  const { events, recordings, setRecorder } = controls.telemetry
  // The collector's `blockSelector` must not replace the client's own rule, which hides secrets in the replay.
  const everything = { replayEnabled: true, sampleRate: 1, heatmapEnabled: true, heatmapSampleRate: 1 }
  setRecorder({ enabled: true, ...everything, blockSelector: '.elsewhere' })
  await client.restart()
  const page = await client.page()
  const recorded = (type: string) => JSON.stringify(recordings.filter((batch) => batch.type === type))
  await soon(() => expect(recorded('record')).toContain('扫码'))

  await page.getByRole('tab', { name: '扫码' }).click()
  await page.getByRole('button', { name: '同意并继续' }).click()
  const code = page.getByRole('img', { name: /二维码/ })
  const modules = (await code.locator('path').first().getAttribute('d'))!
  const secretPlaces = () =>
    nodesOf(recordings).filter(({ attributes }) => String(attributes?.class).includes('vsl-secret'))
  await soon(() => expect(secretPlaces()).not.toEqual([]))

  await client.signIn()
  await go(page, '/room/42?pwd=hunter2')
  await soon(() => expect(recorded('record')).toContain('"url":"https://linux/room/:id"'))
  await soon(() => expect(recorded('heatmap')).toContain('"type":"click","url":"https://linux/login"'))

  const lastViews = () => events.flatMap(({ type, payload }) => (type === 'event' ? [payload] : [])).slice(-3)
  await expect.poll(lastViews).toMatchObject([
    { url: '/login', title: '登录 · 沃斯拉', hostname: 'linux' },
    { url: '/events', title: '热门活动 · 沃斯拉' },
    { url: '/room/:id', title: '房间 · 沃斯拉' },
  ])
  await expect.poll(() => events.map(({ type }) => type)).toContain('performance')

  const picture = { name: '证件.png', mimeType: 'image/png', buffer: drawPng('card', 320, 200) }
  await page.locator('.chat-panel [type=file]').setInputFiles(picture)
  await soon(() => expect(recorded('record')).toContain('确认裁剪'))

  const sent = JSON.stringify([events, recordings])
  const { name, password } = accounts[0]!
  const secrets = [modules, name, password, 'hunter2', '/room/42', picture.name]
  for (const secret of secrets) expect(sent).not.toContain(secret)
})
