/*
 * Runs the client's network test through success, failure, a stop, a change of account and the end
 * of the client, and checks the reports that reach the platform. Two sides are scripted:
 * `controls` delays or refuses the platform's answers, and the helper's `script` breaks single
 * calls of the local network core. Each test starts a new client and opens the profile page, so
 * reports and releases are counted from zero. `stages`, `reports` and `releases` show the same run
 * from the page, the uploaded result and the platform.
 */
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 180_000 })

let client: Client
let page: Page

const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true })
const go = (hash: string) => page.evaluate((wanted) => void (location.hash = wanted), hash)
const reports = () => client.platform.controls.diagnosticReports as Record<string, any>[]

/** The status of the platform's answer to each request that ended a network test. */
const releases = () =>
  client.platform.controls.requests.flatMap(({ method, path, status }) =>
    method === 'DELETE' && path.startsWith('/me/network-tests/') ? [status] : [],
  )

/** The results of all stages, in order. */
const stages = () => dialog('联网测试').locator('.stage > .status').allInnerTexts()

beforeEach(async () => {
  client = await startClient({ withHelper: true })
  page = await client.signIn()
  // With this theme, the colour scheme that `expectFlawless` emulates can take effect. The reload
  // lets the page start with the new setting.
  await page.evaluate(() => window.vostrala.prefs.set({ theme: 'auto' }))
  await page.reload()
  await page.getByRole('link', { name: '个人中心' }).click()
})
afterEach(() => client.stop())

async function expectFlawless() {
  // Flaws are gathered over all six combinations of two schemes and three widths before the check.
  // One failure thus lists them all, each marked with its place, such as `dark 380`.
  const flaws: string[] = []
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme })
    for (const width of [380, 960, 1400]) {
      await page.setViewportSize({ width, height: 760 })
      flaws.push(...(await findFlaws(page)).map((flaw) => `${colorScheme} ${width}: ${flaw}`))
    }
  }
  expect(flaws).toEqual([])
}

test('a network test shows how each stage goes; passed, failed and stopped ones all reach the support', async () => {
  const { next } = client.platform.controls
  const { script } = client.helper!
  /** Waits until this many results are uploaded. The previous result stays visible until the new test has begun. */
  async function uploaded(count: number) {
    await expect.poll(() => reports().length).toBe(count)
    const { report_id } = reports().at(-1)!
    await dialog('联网测试').getByText('检测结果已上传').getByText(report_id).waitFor()
  }
  // The first upload gets no answer, yet the test must pass and its dialog must close. When the
  // dialog is opened again, the upload is still running and a new test can't be started until it
  // has ended.
  next.hang('POST /me/diagnostic-reports')
  await button('开始检测').click()
  await button('开始测试').click()
  await dialog('联网测试').getByText('联网测试通过').waitFor()
  await button('完成').click()

  await button('开始检测').click()
  await dialog('联网测试').getByText('正在上传检测结果').waitFor()
  expect(await button('重新检测').isDisabled()).toBe(true)
  next.clear()
  await uploaded(1)
  expect(await stages()).toEqual(Array(6).fill('正常'))

  script.fail('StartOverlay', { error: 'address already in use' }, Infinity)
  await button('重新检测').click()
  await uploaded(2)
  // The overlay can't start, so the fourth stage fails and the fifth is skipped. The sixth must
  // still run and succeed.
  expect(await stages()).toEqual(['正常', '正常', '正常', '异常', '跳过', '正常'])
  await dialog('联网测试').getByText('请退出其他虚拟网络').waitFor()
  await expectFlawless()

  script.recover('StartOverlay')
  // The hanging read keeps the fifth stage running for as long as the test needs to press the stop
  // button.
  script.fail('DeepRead', 'hang')
  await button('重新检测').click()
  await dialog('联网测试').locator('.running').getByText('双向收发').waitFor()
  await button('停止检测').click()
  await uploaded(3)
  expect(await stages()).toEqual(['正常', '正常', '正常', '正常', '已停止', '正常'])
  expect(script.isCoreRunning()).toBe(false)

  expect(reports().map(({ network_history: { network_test: result } }) => result.outcome)).toEqual([
    'pass',
    'issues',
    'incomplete',
  ])
  // Passed, failed or stopped, each of the three tests has ended on the platform with one
  // successful request.
  expect(releases()).toEqual([204, 204, 204])
})

/** Starts a test that can't reach anybody, so that it stays in the stage in which it connects. */
async function startUntilConnecting() {
  // Direct connections stay dead until a test clears this set.
  client.helper!.script.deadRungs.add('direct')
  await button('开始测试').click()
  await dialog('联网测试').locator('.running').getByText('远端连接').waitFor()
}

test('a test ends with its page, and no room is entered before it has cleaned up', async () => {
  const { next, teammates: people, rooms } = client.platform.controls
  // While the release hangs, the clean-up can't finish, so the client has to refuse the room.
  next.hang('DELETE /me/network-tests/{testID}')
  await button('开始检测').click()
  await startUntilConnecting()
  const { id } = people.createRoom(teammates[0]!.userId)
  rooms.seat(id, client.platform.accounts[0]!.userId)
  await go(`#/room/${id}`)
  await page.getByText('请先结束联网测试，再进入房间').waitFor()
  // Connections must work again before the release is answered, because the room's network is set
  // up right after it. The user does nothing more: the room is entered as soon as the clean-up is
  // done.
  client.helper!.script.deadRungs.clear()
  next.clear()
  await page.getByRole('status').getByText('房间网络已建立').waitFor()

  // Now the other way round: while the user is in a room, a separate network test must be refused.
  await go('#/profile')
  await button('开始检测').click()
  await button('重新检测').click()
  await dialog('联网测试').getByText('请先退出房间，再开始独立联网测试').waitFor()
})

test('a deep run and what the user tells go with the report, which says what it lacks', async () => {
  const { next, teammates: people, rooms } = client.platform.controls
  const { id } = people.createRoom(teammates[0]!.userId)
  rooms.seat(id, client.platform.accounts[0]!.userId)
  await go(`#/room/${id}`)
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  // The teammate's address must be known before the deep run, since the report is expected to name
  // it as `peer_ip`.
  await expect.poll(() => page.getByText(teammates[0]!.virtualIp).count()).toBeGreaterThan(0)
  await go('#/profile')
  await button('上传诊断信息').click()
  const form = dialog('上传诊断信息')
  await form.getByLabel(/同时抓取/).check()
  // This is no error but a reply that says the run is still going on. It is repeated until
  // `recover`, so that the text about the running diagnosis can be seen.
  client.helper!.script.fail('DeepRead', { result: { running: true } }, Infinity)
  await button('运行一键深度诊断').click()
  await form.getByText('正在诊断，可继续使用房间').waitFor()
  client.helper!.script.recover('DeepRead')
  await form.getByText('测试对端 正常').waitFor()
  const sharedTestId = await form.getByLabel('双端测试编号').inputValue()
  // The pattern matches `StartOverlay` and `StopOverlay`. A single call is the start for the room,
  // so the deep run has neither stopped the network nor started it again.
  const cores = client.helper!.script.calls.filter(({ method }) => /^St(art|op)Overlay/.test(method))
  expect(cores, 'the room’s network stands throughout').toHaveLength(1)

  await form.getByLabel('问题说明').fill('搜不到房间')
  await form.getByText('补充游戏与复现信息').click()
  await form.getByLabel('房间角色').click()
  await page.getByRole('option', { name: '加入者' }).click()
  await form.getByLabel('游戏名称').fill('方块纪元')
  await form.getByLabel('问题发生时间').fill('2026-01-02T20:30')
  await expectFlawless()

  // The refusal holds for one upload. The second attempt goes through, but by then the helper
  // can't begin its diagnostics, so the report is sent without them and the form says so.
  next.fail('POST /me/diagnostic-reports', { status: 429 })
  await form.locator('[type=submit]').click()
  await form.getByRole('alert').getByText('上传过于频繁，请稍后再试').waitFor()
  client.helper!.script.fail('DiagnosticBegin', { error: '采集失败' }, Infinity)
  await button('重新上传').click()
  await form.getByText('采集提示：Helper 诊断连接不可用').waitFor()
  await expectFlawless()

  // The refused upload must not have left a report. The first one in the list has to be the one
  // whose number the form shows at the end.
  const [report] = reports()
  expect(report).toMatchObject({
    description: '搜不到房间',
    network_environment: {
      problem_context: {
        role: 'participant',
        gameName: '方块纪元',
        sharedTestId,
        occurredAt: new Date('2026-01-02T20:30').toISOString(),
      },
    },
    network_history: {
      deep_diagnostics: [{ shared_test_id: sharedTestId, state: 'done', peer_ip: teammates[0]!.virtualIp }],
    },
  })
  await form.getByText(report!.report_id).waitFor()
})

test('a test ends with its account, which the next one never sees, and with the client', async () => {
  const { controls, accounts } = client.platform
  await button('开始检测').click()
  await startUntilConnecting()
  controls.revoke(accounts[0]!.userId)
  // Nobody stops the test here. Losing the account must close the dialog and stop the core.
  await dialog('联网测试').waitFor({ state: 'detached' })
  await expect.poll(() => client.helper!.script.isCoreRunning()).toBe(false)

  await button('切换账号').click()
  await client.signIn(accounts[1])
  await page.getByRole('link', { name: '个人中心' }).click()
  await button('开始检测').click()
  await dialog('联网测试').getByText('等待开始测试').waitFor()
  expect(reports()).toEqual([])

  // A client that quits must end the test while it is still online. Afterwards the platform refuses the request.
  await startUntilConnecting()
  await client.quit()
  // Only the last release is compared, because it belongs to the quitting client. What became of
  // the one for the revoked account is left open.
  expect([client.helper!.script.isCoreRunning(), releases().at(-1)]).toEqual([false, 204])
})
