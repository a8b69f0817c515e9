import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startHelper, type DevHelper } from '../../../dev/helper'
import { createFastClock } from '../../../dev/helper/fast-clock'
import { repairProgram } from '../../../dev/helper/repair-program.fixture'
import { startPlatform, type Platform } from '../../../dev/platform'
import { enter } from '../../../dev/platform/client'
import { createHelperLifecycle } from '../../helper/lifecycle'
import { createHelperManager } from '../../helper/manager'
import type { CommandMachine } from './commands/command'
import { freshReceipt, saveReceipt } from './receipt'
import { createStewardRepairClient } from './repair-client'

// These tests use the stand-ins for the platform and the helper, and start real programs. Only the pauses take no time.
// A command consists of three programs that start each other, and on a busy Windows machine each takes seconds.
const PATIENCE = { timeout: 30_000 }
vi.setConfig({ testTimeout: 90_000, hookTimeout: 90_000 })

const PAGE = 5
const CONVERSATION = 9

let platform: Platform
let helper: DevHelper
let folder: string
let login: { id: string; token: string } | null
let machine: CommandMachine
let steward: ReturnType<typeof createStewardRepairClient>
const action = vi.fn<(kind: string, signal: AbortSignal) => Promise<unknown>>()
const collect = vi.fn(async () => ({ host: {}, snapshot: {}, logs: [] }))

/** Starts a new client on the files that the previous one has left. */
function createClient() {
  return createStewardRepairClient({
    origin: `http://127.0.0.1:${platform.port}`,
    session: () => login,
    deviceId: () => 'device',
    version: '1.0.0',
    platform: 'darwin',
    directory: folder,
    collect,
    action,
    machine,
    fetch,
  })
}

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  platform = await startPlatform()
  helper = await startHelper()
  folder = await mkdtemp(path.join(tmpdir(), 'steward-'))
  const { token, onlineId } = await enter(platform, platform.accounts[0]!)
  login = { id: onlineId, token }
  const manager = createHelperManager({
    platform: 'darwin',
    appVersion: '1.0.0',
    address: { endpoint: helper.env.VSL_DEV_HELPER_ENDPOINT!, token: helper.env.VSL_DEV_HELPER_TOKEN },
    isDevSession: true,
    lifecycle: createHelperLifecycle(),
  })
  const program = await repairProgram(helper)
  machine = {
    helperProgram: () => program,
    needsApproval: false,
    repairCommand: manager.repairCommand,
    traces: { openHelperCommandTrace: async () => null },
    run: vi.fn(),
    env: {},
    clock: createFastClock(),
  }
  action.mockReset().mockResolvedValue({ ok: true })
  steward = createClient()
})
afterEach(async () => {
  login = null
  await Promise.all([platform.stop(), helper.stop()])
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
  vi.restoreAllMocks()
})

const repairs = () => platform.controls.repairs
const session = () => repairs().sessions().at(-1)!
const open = (fullAccess = true) => steward.start(PAGE, {}, fullAccess, CONVERSATION)
const order = (kind: string, args?: Record<string, unknown>) => repairs().order(session().id, kind, args)
const shell = (command: unknown, more = {}) => order('shell', { command, ...more })
const job = (id: string) => repairs().job(session().id, id)
const ended = (id: string, expected: object) => expect.poll(() => job(id), PATIENCE).toMatchObject(expected)
const polls = () => platform.controls.requests.filter(({ path }) => path.endsWith('/poll'))
/** Reads the session with another login, without the client noticing the change. */
function readAs(reader: typeof login) {
  const now = login
  login = reader
  try {
    return steward.read(PAGE)
  } finally {
    login = now
  }
}
const echo = (text: string) => `echo ${text}`
/** Runs until it or its shell is ended. It watches its shell because Wine can't end a whole tree of processes. */
const endless = `"${process.execPath}" -e "console.log('begun');setInterval(()=>process.kill(process.ppid,0),50)"`

test.each([{}, { elevated: true }])(
  'a command runs once, and all that it prints arrives: %o',
  async (how) => {
    await open()
    const script = `for(const s of ['stdout','stderr'])process[s].write(s[3].repeat(200000))`
    const id = shell(`"${process.execPath}" -e "${script}"`, how)
    await ended(id, { state: 'succeeded', stdout: 'o'.repeat(200_000), stderr: 'e'.repeat(200_000) })
    const next = shell(echo('next'), how)
    await ended(next, { state: 'succeeded', stdout: expect.stringContaining('next') })
    expect((await steward.output(PAGE, id, 'stdout', 199_990)).data).toBe(btoa('o'.repeat(10)))
  },
)

test.each([
  ['without consent', false, 'x', '完全访问权限未开启'],
  ['that is no text', true, 7, '命令内容无效'],
  ['that is blank', true, ' ', '命令内容无效'],
])('a command %s never runs', async (_case, fullAccess, command, error) => {
  await open(fullAccess)
  await ended(shell(command), { state: 'failed', result: { error } })
})

test('without consent the steward looks and tests, and repairs nothing', async () => {
  await open(false)
  await ended(order('repair_service'), { state: 'failed', result: { error: '需要用户授权后才能执行此操作' } })
  await ended(order('inspect'), { state: 'succeeded', stdout: '{"ok":true}' })
  action.mockResolvedValue({ ok: false })
  await ended(order('network_test'), { state: 'failed' })
  expect(action.mock.calls.map(([kind]) => kind)).toEqual(['inspect', 'network_test'])
})

test.each([
  ['the user withdraws', () => steward.permission(PAGE, false)],
  ['the steward cancels it', (id: string) => repairs().cancel(session().id, id)],
  ['the platform closes the session', () => repairs().close(session().id)],
  ['the page closes the session', () => steward.close(PAGE)],
])('a running command ends when %s', async (_case, end) => {
  await open()
  const id = shell(endless)
  await ended(id, { stdout: 'begun\n' })
  await end(id)
  await ended(id, { state: 'cancelled' })
})

test('a withdrawal leaves an inspection running, and holds while the platform can’t be told', async () => {
  await open()
  let finish = () => {}
  action.mockImplementation((_kind, signal) => {
    signal.addEventListener('abort', () => finish())
    return new Promise((resolve) => (finish = () => resolve({ aborted: signal.aborted })))
  })
  const id = order('inspect')
  await expect.poll(() => action).toHaveBeenCalled()
  platform.controls.next.fail('PATCH /me/ai-repair-sessions/{id}', { status: 503 }, 3)
  await steward.permission(PAGE, false).catch(() => {})
  expect(steward.read(PAGE)).toMatchObject({ fullAccess: false })
  await expect.poll(() => session().full_access).toBe(false)
  finish()
  await ended(id, { state: 'succeeded', stdout: '{"aborted":false}' })
})

test('a consent whose request got lost reaches the platform all the same', async () => {
  await open(false)
  platform.controls.next.fail('PATCH /me/ai-repair-sessions/{id}', { status: 503 }, 2)
  expect(await open()).toMatchObject({ fullAccess: true })
  await expect.poll(() => session().full_access).toBe(true)
  expect(repairs().sessions()).toHaveLength(1)
})

test('a withdrawal holds while the outcome of another local repair is on its way', async () => {
  await open()
  platform.controls.next.slow('PATCH /me/ai-repair-sessions/{id}', 100)
  const telling = steward.start(PAGE, { ok: true }, true, CONVERSATION)
  await steward.permission(PAGE, false)
  expect(await telling).toMatchObject({ fullAccess: false })
})

test('nothing starts for a login that ended while the platform was being asked', async () => {
  await open()
  platform.controls.next.hang('POST /me/ai-repair-sessions/{id}/poll')
  await expect.poll(() => polls().at(-1)?.status).toBe(0)
  const id = order('repair_service')
  const before = login!
  login = { ...before, id: 'another' }
  platform.controls.next.clear()
  await expect.poll(() => readAs(before)).toMatchObject({ fullAccess: false, error: '账号或在线会话已变更' })
  expect([action.mock.calls, job(id).state]).toEqual([[], 'running'])
})

test('another login can neither steer the session nor see what was done in it', async () => {
  await open()
  const id = order('inspect')
  await expect.poll(() => steward.read(PAGE)?.jobs).toMatchObject([{ id, state: 'succeeded' }])
  login = { ...login!, id: 'another' }
  await expect(steward.message(PAGE, '在吗')).rejects.toThrow('修复会话已结束')
  await expect(steward.output(PAGE, id, 'stdout', 0)).rejects.toThrow('执行记录不存在')
  expect(readAs({ id: 'another', token: 'another' })).toBeNull()
})

test('signing out ends a command while the platform’s answer is still to come', async () => {
  await open()
  const id = shell(endless)
  await ended(id, { stdout: 'begun\n' })
  platform.controls.next.hang('POST /me/ai-repair-sessions/{id}/poll')
  await expect.poll(() => polls().at(-1)?.status).toBe(0)
  login = null
  steward.signedOut()
  const state = path.join(folder, session().id, id, 'state.json')
  await expect.poll(() => readFile(state, 'utf8')).toContain('cancelled')
})

test('signing out ends a command that the helper service was just about to start', async () => {
  await open()
  helper.script.fail('RepairCommandStart', { delayMs: 200 })
  shell(echo('x'), { elevated: true })
  const cancels = () => helper.script.calls.filter(({ method }) => method === 'RepairCommandCancel')
  await expect.poll(() => helper.script.calls.at(-1)?.method).toBe('RepairCommandStart')
  login = null
  steward.signedOut()
  await expect.poll(cancels).toHaveLength(2)
})

test.each([
  ['with which the platform gives it', '/poll'],
  ['to how the one before ended', '/jobs/{jobId}/updates'],
])('a job runs although the answer %s got lost', async (_case, path) => {
  await open()
  // The first command prints nothing, so only its end is reported.
  const ids = [shell('exit 0'), order('repair_service')]
  platform.controls.next.loseReply(`POST /me/ai-repair-sessions/{id}${path}`)
  for (const id of ids) await ended(id, { state: 'succeeded' })
  expect(action).toHaveBeenCalledTimes(1)
})

test('a job that is taken back while it waits for its turn never starts', async () => {
  await open()
  platform.controls.next.loseReply('POST /me/ai-repair-sessions/{id}/jobs/{jobId}/updates', Infinity)
  shell('exit 0')
  const id = order('repair_service')
  await ended(id, { state: 'running' })
  repairs().cancel(session().id, id)
  platform.controls.next.clear()
  await ended(id, { state: 'failed', result: { error: '操作已停止' } })
  expect(action).not.toHaveBeenCalled()
})

test('what a killed client had begun is not done again', async () => {
  await open()
  action.mockReturnValue(new Promise(() => {}))
  const id = order('repair_service')
  await expect.poll(() => action).toHaveBeenCalledTimes(1)
  const before = login
  login = null
  await expect.poll(() => steward.read(PAGE)).toBeNull()

  login = before
  steward = createClient()
  await open()
  await ended(id, {
    state: 'unknown',
    result: { error: '本地执行记录不足，无法确认动作结果；没有重复执行' },
  })
  expect(action).toHaveBeenCalledTimes(1)
})

test('what a killed client had begun inside the helper service is stopped there', async () => {
  platform.controls.next.hang('POST /me/ai-repair-sessions/{id}/poll')
  await open()
  const id = shell(endless, { elevated: true })
  const jobFolder = path.join(folder, session().id, id)
  await mkdir(jobFolder)
  await saveReceipt(jobFolder, freshReceipt())
  platform.controls.next.clear()
  await ended(id, { state: 'unknown' })
  expect(helper.script.calls.map(({ method }) => method)).toEqual(['RepairCommandCancel'])
})

test('an executor that dies leaves its command unconfirmed', async () => {
  await open()
  await ended(shell(echo('x'), { shell: 'fish' }), {
    state: 'unknown',
    result: { error: '不支持的 shell：fish' },
  })
  let executor = 0
  const trace = {
    nativeEnvironment: null,
    spawned: (pid = 0) => void (executor = pid),
    finished: async () => {},
  }
  machine.traces = { openHelperCommandTrace: async () => trace }
  // The command goes on without its executor until this file is removed.
  const alive = path.join(folder, 'alive')
  await writeFile(alive, '')
  const script = `console.log('last');setInterval(()=>require('fs').existsSync('alive')||process.exit(),50)`
  const id = shell(`"${process.execPath}" -e "${script}"`, { cwd: folder })
  await ended(id, { stdout: 'last\n' })
  process.kill(executor, 'SIGKILL')
  const error = '命令执行器已退出，结果未确认；不会重复执行'
  await ended(id, { state: 'unknown', result: { error } })
  await rm(alive)
  machine.helperProgram = () => path.join(folder, 'missing')
  await ended(shell(echo('x')), { state: 'unknown', result: { error: expect.stringContaining('ENOENT') } })
})

test('a command that stops the helper service is given up after a minute, and the next one comes', async () => {
  await open()
  const id = shell(endless, { elevated: true })
  await ended(id, { stdout: 'begun\n' })
  const since = machine.clock.now()
  helper.script.fail('RepairCommandRead', { error: '组网服务已停止' }, Infinity)
  await ended(id, { state: 'unknown', result: { error: '执行结果未确认' } })
  expect(machine.clock.now() - since).toBeGreaterThanOrEqual(60_000)
  await ended(shell(echo('next')), { state: 'succeeded' })
})

test('a closed session ends although the platform refuses what is left of it', async () => {
  await open()
  const id = shell(endless)
  await ended(id, { stdout: 'begun\n' })
  platform.controls.next.fail(
    'POST /me/ai-repair-sessions/{id}/jobs/{jobId}/updates',
    { status: 410 },
    Infinity,
  )
  await expect(steward.start(PAGE, {}, true, CONVERSATION + 1)).rejects.toThrow('正在结束上一次修复，请稍候')
  await vi.waitFor(() => steward.start(PAGE, {}, true, CONVERSATION + 1), { timeout: 10_000 })
})

test('a session that the platform knows no more makes room for another in the same conversation', async () => {
  await open()
  platform.controls.next.fail('POST /me/ai-repair-sessions/{id}/poll', { status: 404 }, Infinity)
  await expect.poll(() => steward.read(PAGE)?.fullAccess).toBe(false)
  await vi.waitFor(() => open(), { timeout: 10_000 })
  expect(steward.read(PAGE)).toMatchObject({ fullAccess: true, error: '' })
})

test('a platform that asks for patience takes neither the session nor its command away', async () => {
  await open()
  const id = shell(endless)
  await ended(id, { stdout: 'begun\n' })
  platform.controls.next.fail('POST /me/ai-repair-sessions/{id}/poll', { status: 429 }, 20)
  await expect.poll(() => polls().filter(({ status }) => status === 429)).toHaveLength(20)
  await expect.poll(() => polls().at(-1)?.status).toBe(200)
  expect([steward.read(PAGE)?.fullAccess, job(id).state]).toEqual([true, 'running'])
})

// On Windows only some users may create symbolic links.
test.skipIf(process.platform === 'win32')('a job that can’t be put on record never runs', async () => {
  await open()
  await rm(path.join(folder, session().id), { recursive: true })
  await symlink(path.join(folder, 'missing'), path.join(folder, session().id))
  const error = expect.stringContaining('无法保存本地回执，动作没有执行')
  await ended(order('reconnect'), { state: 'failed', result: { error } })
  expect(action).not.toHaveBeenCalled()
})

test('no request follows a redirect', async () => {
  // 302 is used because a 307 would fail even if redirects were followed: Node.js can't send this body a second time.
  const elsewhere = { status: 302, headers: { Location: '/api/v1/elsewhere' } }
  platform.controls.next.fail('POST /me/ai-repair-sessions', elsewhere)
  await expect(open()).rejects.toThrow('网络连接失败')
  expect(platform.controls.requests.at(-1)?.path).toBe('/me/ai-repair-sessions')
})

test('a page that goes while its session opens leaves none behind', async () => {
  platform.controls.next.slow('POST /me/ai-repair-sessions', 100)
  const opening = open()
  await expect(steward.start(6, {}, false, CONVERSATION)).rejects.toThrow('正在建立 AI 修复会话，请稍候')
  await expect.poll(() => platform.controls.requests.at(-1)?.path).toBe('/me/ai-repair-sessions')
  await steward.close(PAGE)
  await expect(opening).rejects.toThrow('修复窗口或在线会话已结束')
  expect(session().status).toBe('closed')
  expect(steward.read(PAGE)).toBeNull()
})

test('another page can neither read nor steer nor close the session', async () => {
  await open()
  expect(() => steward.read(6)).toThrow('无权访问该修复会话')
  await expect(steward.permission(6, true)).rejects.toThrow('无权访问该修复会话')
  await expect(steward.start(6, {}, true)).rejects.toThrow('已有其他窗口正在进行 AI 修复')
  await steward.close(6)
  await steward.message(PAGE, '还在吗')
  expect(session()).toMatchObject({
    status: 'active',
    events: [{ kind: 'local_result' }, { kind: 'message', text: '还在吗' }],
  })
})
