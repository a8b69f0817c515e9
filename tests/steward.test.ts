import { appendFileSync, statSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { FIRST_CLUB } from '../dev/platform/world/clubs'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 })

let client: Client
let page: Page
let conversation: number

const button = (name: string) => page.getByRole('button', { name, exact: true })
const see = (text: string) => page.locator('.chat-panel').getByText(text).last().waitFor()
const repairs = () => client.platform.controls.repairs
const sessions = () => repairs().sessions()
const order = (action: string, args?: Record<string, unknown>) =>
  repairs().order(sessions().at(-1)!.id, action, args)
const shell = (command: string, more = {}) => order('shell', { command, ...more })
const job = (id: string) => repairs().job(sessions().at(-1)!.id, id)
const ended = (id: string, expected: object) => expect.poll(() => job(id)).toMatchObject(expected)

/** Opens the conversation in which the steward has asked to repair this machine. */
async function openConversation() {
  await page.setViewportSize({ width: 1400, height: 820 })
  if (await button('展开完整社交层').isVisible()) await button('展开完整社交层').click()
  await page.getByRole('navigation', { name: '社交导航' }).getByRole('button', { name: /^管家/ }).click()
  // The tab opens the latest conversation by itself, so the test has to return to the list.
  await button('返回列表').click()
  await page.locator('.conversation-row', { hasText: '方块建造局' }).first().click()
}

beforeAll(async () => {
  client = await startClient({ withHelper: true, platform: 'darwin' })
  conversation = client.platform.controls.chat.ofService(FIRST_CLUB + 2, client.platform.accounts[0]!.userId)
  const document = JSON.stringify({
    status: 'present',
    host: { argv: ['--network-secret', 'planted-argument'], network_secret: 'planted-field' },
    logs: [{ source: 'netcore', text: 'connects with password=planted-text' }],
  })
  const result = { ready: true, size: document.length, data: btoa(document) }
  client.helper!.script.fail('DiagnosticRead', { result }, Infinity)
  const log = client.helper!.env.VSL_DEV_HELPER_LOG_PATH!
  appendFileSync(log, 'network_secret = planted-log\nAuthorization: Bearer planted-header\n')
  page = await client.signIn()
})
afterAll(() => client?.stop())

test('asked by the steward, the client shows its network, without secrets, and lets nothing be changed', async () => {
  const { token } = await page.evaluate(() => window.vostrala.prefs.get())
  appendFileSync(client.helper!.env.VSL_DEV_HELPER_LOG_PATH!, `resumes ${token}\n`)
  client.platform.controls.chat.steward.inspect(conversation)
  await expect.poll(sessions).toMatchObject([{ full_access: false, conversation_id: conversation }])
  const inspection = order('inspect')
  await ended(inspection, { state: 'succeeded' })
  const shown = JSON.parse(job(inspection).stdout)
  expect(shown).toMatchObject({ environment: { interfaces: expect.anything() }, overlay: { phase: 'off' } })

  const { context } = sessions()[0]! as { context: { logs: { source: string; data?: string }[] } }
  const logs = context.logs.map(({ data = '' }) => Buffer.from(data, 'base64').toString())
  expect(logs[0]).toContain('network_secret = [REDACTED]')
  const bodies = client.platform.controls.requests.map(({ body }) => body)
  const received = JSON.stringify([bodies, shown, logs])
  expect(received).toContain('connects with password=[REDACTED]')
  expect(received).not.toContain('planted')
  expect(received).not.toContain(token)

  await ended(shell('echo x'), { state: 'failed', result: { error: '完全访问权限未开启' } })
})

test('after consent the steward’s commands run, and after a withdrawal none', async () => {
  await openConversation()
  await button('授权并开始修复').click()
  await see('管家已连接本机诊断通道')
  await expect.poll(sessions).toMatchObject([{ full_access: true }])
  const signal = path.join(client.folder, 'go-on')
  const command = shell(`echo 第一行; until [ -e '${signal}' ]; do sleep 0.1; done; echo 第二行 >&2`)
  await see('执行排查命令中…')
  await ended(command, { state: 'running', stdout: '第一行\n' })
  appendFileSync(signal, '')
  await ended(command, { state: 'succeeded', stderr: '第二行\n', result: { exit_code: 0 } })
  await ended(shell('echo elevated', { elevated: true }), { state: 'succeeded', stdout: 'elevated\n' })

  const endless = shell('echo begun; sleep 1000')
  await ended(endless, { stdout: 'begun\n' })
  await button('取消授权').click()
  await ended(endless, { state: 'cancelled' })
  await see('本机修复权限已收回')
  await ended(shell('echo x'), { state: 'failed' })
})

/** Gives consent to the repair. The card asks for it again each time the conversation is opened. */
async function authorise() {
  await openConversation()
  await button('授权并开始修复').click()
  await expect.poll(sessions).toMatchObject([{ full_access: true }])
}

const writeOn = (file: string) => `echo begun; while echo . >> '${file}'; do sleep 0.1; done`

/** Waits until the file doesn't grow any more, and returns its size. */
async function restingSize(file: string) {
  let size = -1
  const isResting = () => size === (size = statSync(file).size)
  await expect.poll(isResting, { interval: 500 }).toBe(true)
  return size
}

test('a command that was running when the client was killed ends with it, and never runs again', async () => {
  await authorise()
  const trace = path.join(client.folder, 'trace')
  const interrupted = shell(writeOn(trace))
  await ended(interrupted, { stdout: 'begun\n' })
  client.evaluate(() => process.kill(process.pid, 'SIGKILL')).catch(() => {})
  await client.ended()
  const size = await restingSize(trace)

  await client.restart()
  page = await client.page()
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
  await authorise()
  await ended(interrupted, { state: 'unknown' })
  expect(statSync(trace).size).toBe(size)
})

test('signing out ends what the steward may do', async () => {
  const trace = path.join(client.folder, 'signed-out')
  await ended(shell(writeOn(trace)), { stdout: 'begun\n' })
  await page.getByRole('link', { name: '个人中心' }).click()
  await button('退出登录 / 切换账号').click()
  await restingSize(trace)
})
