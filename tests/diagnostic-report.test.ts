import { appendFileSync } from 'node:fs'
import type { JSHandle, Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { startClient, type Client } from './client'

const ROOM = 2002

let client: Client
let page: Page
let bridge: JSHandle<MainWindowBridge>

beforeEach(async () => {
  client = await startClient({ withHelper: true })
  page = await client.signIn()
  bridge = await page.evaluateHandle<MainWindowBridge>('vostrala')
})
afterEach(() => client.stop())

const upload = (description: string) =>
  bridge.evaluate(
    ({ app }, text) => app.uploadDiagnostics(text, { role: 'host' }).catch((error: Error) => error.message),
    description,
  )

test('a report tells of the room and the machine, and of no secret that the logs hold', async () => {
  const { controls, accounts } = client.platform
  controls.rooms.seat(ROOM, accounts[0]!.userId)
  await page.evaluate((room) => void (location.hash = `/room/${room}`), ROOM)
  const phase = () => bridge.evaluate(async ({ overlay }) => (await overlay.state()).phase)
  await expect.poll(phase, { timeout: 30_000 }).toBe('online')

  const token = await bridge.evaluate(async ({ prefs }) => (await prefs.get()).token!)
  const start = client.helper!.script.calls.findLast(({ method }) => method === 'StartOverlay')
  const secret = /"network_secret":"(\w+)"/.exec(JSON.stringify(start))![1]!
  const { VSL_DEV_HELPER_LOG_PATH: log, VSL_DEV_HELPER_TOKEN: helperToken } = client.helper!.env
  const lines = [`${secret} ${token} ${helperToken}`, 'run --network-secret old-one', 'password="hunter 2"']
  appendFileSync(log!, lines.join('\n'))

  const [result, second] = await Promise.all([upload('搜不到房间'), upload('again')])
  expect(second).toContain('已有诊断信息正在上传')
  const [report, ...others] = controls.diagnosticReports
  expect(others).toEqual([])
  expect(result).toMatchObject({ id: report!.report_id })
  expect(report).toMatchObject({
    description: '搜不到房间',
    host: { system_processes: { status: 'present' } },
    network_history: {
      samples: expect.arrayContaining([expect.objectContaining({ room_id: String(ROOM) })]),
      incident_history: { status: 'present' },
    },
    network_environment: {
      problem_context: { role: 'host' },
      relay_endpoint_probes: [{ status: 'responded' }, { status: 'connected' }],
    },
    helper: { status: 'present' },
  })
  const text = JSON.stringify(report)
  expect(text).toContain('run --network-secret [REDACTED]')
  for (const planted of [secret, token, helperToken!, 'old-one', 'hunter 2'])
    expect(text).not.toContain(planted)
})

test('an upload ends with the login that it belongs to', async () => {
  const { controls } = client.platform
  controls.next.hang('POST /me/diagnostic-reports')
  const unfinished = upload('x')
  await expect.poll(() => controls.requests.map(({ path }) => path)).toContain('/me/diagnostic-reports')
  await page.getByRole('link', { name: '个人中心' }).click()
  await page.getByRole('button', { name: '退出登录 / 切换账号' }).click()
  expect(await unfinished).toContain('账号已切换，请重新上传')
  expect(controls.diagnosticReports).toEqual([])
})
