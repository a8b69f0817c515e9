import { appendFile, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { teammates, type DemoAccount } from '../dev/platform'
import { startClient, type Client } from './client'

// These tests take minutes: a report on bad quality covers the minute after it, and uploads are a minute apart.
vi.setConfig({ testTimeout: 240_000 })
const patience = { timeout: 120_000 }

const spoolFile = (client: Client, { userId }: DemoAccount) =>
  path.join(client.folder, 'data', 'account-cache', String(userId), 'feedback-diagnostics.json')
const readSpool = async (client: Client, account = client.platform.accounts[0]!) =>
  JSON.parse(await readFile(spoolFile(client, account), 'utf8').catch(() => '{}')) as Record<string, any>

async function enterRoom({ platform }: Client, page: Page) {
  const { id } = platform.controls.teammates.createRoom(teammates[0]!.userId)
  await page.evaluate(`location.hash = '#/room/${id}'`)
  return String(id)
}

const rate = (page: Page, ratingId: number) =>
  page.evaluate((ratingId) => {
    const rating = { ratingId, roomId: 2002, score: 1, networkScore: 1, linkMode: 'p2p', latencyMs: 90 }
    ;(window as unknown as { vostrala: MainWindowBridge }).vostrala.app.reportLowRating(rating)
  }, ratingId)

test.concurrent('a failed join is reported, though the platform was down and the client restarted', async ({
  expect,
  onTestFinished,
}) => {
  const client = await startClient({ platform: 'win32', withHelper: true })
  onTestFinished(() => client.stop())
  const { controls } = client.platform
  const { script, env } = client.helper!
  const page = await client.signIn()
  const token = await page.evaluate(
    async () => (await (window as unknown as { vostrala: MainWindowBridge }).vostrala.prefs.get()).token!,
  )
  const roomId = await enterRoom(client, page)
  await expect.poll(script.isCoreRunning, patience).toBe(true)
  const start = script.calls.findLast(({ method }) => method === 'StartOverlay')
  const secret = /"network_secret":"(\w+)"/.exec(JSON.stringify(start))![1]!
  await appendFile(env.VSL_DEV_HELPER_LOG_PATH!, `joins ${secret} for ${token}\n`)
  script.crashCore([`joins with ${secret}`])
  controls.down()
  await expect.poll(async () => (await readSpool(client)).batch?.attempts, patience).toBe(0)

  await client.quit()
  controls.up()
  await client.restart()
  await expect
    .poll(() => controls.diagnosticReports, patience)
    .toMatchObject([
      {
        description: '自动诊断：组网失败',
        network_history: {
          automatic_failure: {
            roomId,
            outcome: 'failed',
            coreTail: expect.arrayContaining(['joins with [REDACTED]']),
          },
          incident_history: { status: 'present' },
        },
      },
    ])
  const told = JSON.stringify(controls.diagnosticReports)
  expect(told).toContain('joins [REDACTED] for [REDACTED]')
  for (const planted of [secret, token]) expect(told).not.toContain(planted)
  // Only `batch` must be gone: the client is in the room again, so the file may already have the next entry.
  await expect.poll(async () => (await readSpool(client)).batch).toBeUndefined()
})

test.concurrent('a bad minute in a room is captured whole and reported once', async ({
  expect,
  onTestFinished,
}) => {
  const client = await startClient({ platform: 'win32', withHelper: true })
  onTestFinished(() => client.stop())
  const page = await client.signIn()
  client.helper!.script.isQualityBad = true
  const room_id = await enterRoom(client, page)
  const { diagnosticReports } = client.platform.controls
  await expect
    .poll(() => diagnosticReports, patience)
    .toMatchObject([
      {
        description: '自动诊断：房间链路质量异常',
        network_history: {
          automatic_quality_windows: [
            {
              signal: {
                room_id,
                data: {
                  status: 'complete',
                  trigger: { node: { loss_pct: 12 } },
                  helper_before: { status: 'present' },
                  helper_after: { status: 'present' },
                  after_history: { samples: expect.any(Array) },
                },
              },
            },
          ],
        },
      },
    ])
  await expect.poll(() => readSpool(client)).toMatchObject({ entries: [] })
})

test.concurrent('a low rating is reported for the account that gave it, and a spoilt file stops nobody', async ({
  expect,
  onTestFinished,
}) => {
  const client = await startClient({ platform: 'win32' })
  onTestFinished(() => client.stop())
  const { accounts, controls } = client.platform
  const [first, second] = [accounts[0]!, accounts[1]!]
  const { id } = controls.teammates.createRoom(teammates[0]!.userId)
  controls.rooms.seat(id, first.userId)
  controls.rooms.unseat(id, first.userId)
  controls.next.fail('POST /me/diagnostic-reports', { status: 429, headers: { 'Retry-After': '600' } })

  const page = await client.signIn(first)
  const dialog = page.getByRole('dialog', { name: '这一局怎么样？' })
  await dialog.getByRole('button', { name: '2 分', exact: true }).first().click()
  await dialog.getByRole('button', { name: '提交评价' }).click()
  await expect.poll(async () => (await readSpool(client)).last_status).toBe(429)
  const { batch, next_at } = await readSpool(client)
  expect(next_at - Date.now()).toBeGreaterThan(500_000)

  await page.getByRole('link', { name: '个人中心' }).click()
  await page.getByRole('button', { name: '退出登录 / 切换账号' }).click()
  await page.getByRole('button', { name: '切换账号', exact: true }).click()
  await client.signIn(second)
  await rate(page, 5)
  await expect.poll(() => controls.diagnosticReports).toHaveLength(1)
  const [{ network_history }] = controls.diagnosticReports as unknown as [Record<string, any>]
  expect(network_history.automatic_ratings).toMatchObject([{ rating: { ratingId: 5 } }])
  expect((await readSpool(client)).batch).toEqual(batch)

  // The client writes the server's answer into this file. The test must wait for that before it spoils the file.
  await expect.poll(async () => (await readSpool(client, second)).last_status).toBe(200)
  await writeFile(spoolFile(client, second), '{"schema_version":1')
  await rate(page, 6)
  await page.evaluate(() =>
    (window as unknown as { vostrala: MainWindowBridge }).vostrala.app.uploadDiagnostics('看看', {}),
  )
  expect(controls.diagnosticReports).toMatchObject([
    {},
    {
      description: '看看',
      network_history: { incident_history: { feedback_delivery: { status: 'unavailable' } } },
    },
  ])
  expect(await readFile(spoolFile(client, second), 'utf8')).toBe('{"schema_version":1')
})
