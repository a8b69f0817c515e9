import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RepairProgressEvent, RepairResult } from '../../../bridge/records/repair'
import type { RunResult } from '../../system/process-runner'
import { createCommandTraces } from '../evidence/command-trace'
import { mainEdition } from './editions'
import { isInstallPathFailure } from './install-path'
import { bindSystemRepair, repairWindowsHelper, type RepairMachine } from './repair'
import { systemComponents } from './system-install'

const bundle = Buffer.from('a bundle of components')
const manifest = {
  download_url: 'https://files.vostrala.com/bundle.zip',
  sha256: createHash('sha256').update(bundle).digest('hex').toUpperCase(),
  size_bytes: bundle.length,
}
const build = { apiOrigin: 'https://api.vostrala.com', version: '1.2.3', arch: 'x64', edition: mainEdition }
const done: RunResult = { error: null, stdout: '', stderr: '' }

let folder: string
let helper: string
/** The programs that ran, as their folder's name and first argument. PowerShell scripts have names of their own. */
let ran: string[]
let scripts: string[]
/** The files in the folder of the last program that ran. */
let beside: string[]
/** The user's temporary folder. Its name has a typographic quote, which would end a text in PowerShell. */
let temporary: string

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vsl-repair-'))
  helper = path.join(folder, 'resources/vostrala-helper.exe')
  ran = []
  scripts = []
  temporary = path.join(folder, 'O’Neil')
  await mkdir(temporary)
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, temporary)
  await mkdir(path.join(folder, 'resources'))
  for (const name of systemComponents) await writeFile(path.join(folder, 'resources', name), '')
})
afterEach(() => {
  vi.unstubAllEnvs()
  return rm(folder, { recursive: true, force: true })
})

interface Answers {
  /** What the helper program prints; `$ID` stands for the operation's id. */
  output?: object
  error?: RunResult['error']
  pathCheck?: RunResult
  /** `extras`: more files in the archive, by name. `signatures`: the status of components without a valid signature. */
  extras?: Record<string, string>
  signatures?: Record<string, string>
  manifest?: object
  download?: () => Promise<Response>
}

function createMachine(answers: Answers): RepairMachine {
  async function runPowerShell(encoded: string): Promise<RunResult> {
    const script = Buffer.from(encoded, 'base64').toString('utf16le')
    scripts.push(script)
    const json = /FromBase64String\('(.*?)'\)/.exec(script)![1]!
    const input = JSON.parse(Buffer.from(json, 'base64').toString())
    if (script.includes('Assert-VslInstallPath')) {
      ran.push(`check ${input.mode}`)
      return answers.pathCheck ?? done
    }
    if (script.includes('Expand-Archive')) {
      ran.push('expand')
      await mkdir(input.payload)
      const extras = Object.entries(answers.extras ?? {})
      for (const [name, content] of [...systemComponents.map((name) => [name, 'MZ'] as const), ...extras]) {
        await mkdir(path.dirname(path.join(input.payload, name)), { recursive: true })
        await writeFile(path.join(input.payload, name), content)
      }
      return done
    }
    ran.push('signature')
    const statuses = input.files.map((file: string) => answers.signatures?.[path.basename(file)] ?? 'Valid')
    return { ...done, stdout: statuses.join(' ') }
  }

  return {
    env: {},
    traces: createCommandTraces('linux', {}),
    async run(file, args) {
      if (file.endsWith('powershell.exe')) return runPowerShell(args.at(-1)!)
      ran.push(`${path.basename(path.dirname(file))} ${args[0]}`)
      beside = await readdir(path.dirname(file), { recursive: true })
      const id = args[1]!.replace('--operation-id=', '')
      const output = { ok: true, operation_id: '$ID', stage: 'installation_evidence', ...answers.output }
      return { error: answers.error ?? null, stdout: JSON.stringify(output).replace('$ID', id), stderr: '' }
    },
    fetch: (async (url: URL | string) =>
      String(url) === manifest.download_url
        ? (answers.download?.() ?? new Response(bundle))
        : Response.json({ ...manifest, ...answers.manifest })) as typeof fetch,
  }
}

test.each<[string, Answers, Partial<RepairResult>]>([
  ['the helper says so', {}, { ok: true }],
  [
    'it speaks of another repair',
    { output: { operation_id: 'other' } },
    { ok: false, message: '修复组网服务失败，请重新安装客户端或联系客服' },
  ],
  [
    'the user declines',
    { output: { ok: false, error_code: 1223, stage: 'elevation' } },
    { ok: false, cancelled: true, message: '没有获得管理员授权，组网服务未修复' },
  ],
  [
    'a virus scanner steps in',
    { output: { ok: undefined, stage: undefined }, error: { message: '', code: 'EPERM' } },
    {
      stage: 'spawn',
      errorReason: 'spawn_blocked',
      message: '没有足够权限修复组网服务。请关闭杀毒/SmartScreen 拦截后，以管理员身份重新安装或修复',
    },
  ],
  [
    'it takes too long',
    { output: { ok: undefined }, error: { message: '', killed: true, code: null } },
    { ok: false, timedOut: true, message: '修复组网服务超时，请重启电脑后再试，或重新安装客户端' },
  ],
  [
    'the service starts and says nothing',
    { output: { ok: false, stage: 'verify_service', error_reason: 'pipe_unavailable', exit_code: 7 } },
    { message: '组网服务进程在运行但通信异常。请再点一次「修复组网服务」；仍失败请重启电脑后重试' },
  ],
])('the outcome when %s', async (_case, answers, expected) => {
  await expect(repairWindowsHelper(createMachine(answers), helper)).resolves.toMatchObject(expected)
  expect(ran).toEqual(['check installed', 'resources repair'])
})

test('runs nothing out of a folder that others can write to', async () => {
  const machine = createMachine({ pathCheck: { ...done, error: { message: '', code: 61002 } } })
  const result = await repairWindowsHelper(machine, helper)
  expect(result).toMatchObject({ ok: false, stage: 'install_path', errorCode: 61002 })
  expect(isInstallPathFailure(result)).toBe(true)
  expect(ran).toEqual(['check installed'])
  const elsewhere = path.join(folder, 'vostrala-helper.exe')
  await expect(repairWindowsHelper(machine, elsewhere)).resolves.toMatchObject({ errorCode: 61005 })
})

test('fetches lost components, checks them and installs them', async () => {
  await rm(path.join(folder, 'resources/wintun.dll'))
  const events: RepairProgressEvent[] = []
  const repair = bindSystemRepair(createMachine({}), build)
  await expect(repair(helper, (event) => events.push(event))).resolves.toMatchObject({ ok: true })
  expect(ran).toEqual(['expand', 'signature', 'payload install-system-components'])
  expect(events.map(({ stage, state }) => `${stage} ${state}`)).toEqual([
    'download_components running',
    'download_components succeeded',
    'elevation running',
  ])
  expect(scripts.join()).not.toContain('Neil')
  expect(await readdir(temporary)).toEqual([])
})

test('nothing that the components could load by mistake lies beside them; unsigned drivers are no fault', async () => {
  await rm(helper)
  const extras = {
    'version.dll': '',
    'WINSPOOL.DRV': '',
    'netcore.dat': 'MZ',
    'more/vostrala-helper.exe': '',
    'LICENSE.txt': 'M',
  }
  const signatures = { 'wintun.dll': 'NotSigned', 'WinDivert64.sys': 'UnknownError' }
  const repair = bindSystemRepair(createMachine({ extras, signatures }), build)
  await expect(repair(helper)).resolves.toMatchObject({ ok: true })
  expect(beside.sort()).toEqual([...systemComponents, 'LICENSE.txt', 'more'].sort())
})

test.each<[string, object, string[]]>([
  [
    'finds components damaged',
    { stage: 'component_restore' },
    ['expand', 'signature', 'payload install-system-components'],
  ],
  ['is declined', { stage: 'spawn', cancelled: true }, []],
  ['fails at the service', { stage: 'start_service' }, []],
])('what follows a repair that %s', async (_case, output, next) => {
  await bindSystemRepair(createMachine({ output: { ok: false, ...output } }), build)(helper)
  expect(ran).toEqual(['resources repair-split', ...next])
})

test('prefers the copy of the helper that was kept for this', async () => {
  await rm(helper)
  await mkdir(path.join(folder, 'recovery'))
  await writeFile(path.join(folder, 'recovery/vostrala-helper.exe'), '')
  await bindSystemRepair(createMachine({}), build)(helper)
  expect(ran).toEqual(['recovery repair-split'])
})

test.each<[string, Answers]>([
  ['系统组件恢复包元数据无效', { manifest: { sha256: 'a'.repeat(63) } }],
  ['系统组件恢复包完整性校验失败', { manifest: { size_bytes: bundle.length + 1 } }],
  ['系统组件恢复包完整性校验失败', { manifest: { sha256: 'a'.repeat(64) } }],
  ['签名校验未通过: NotSigned', { signatures: { 'vostrala-helper.exe': 'NotSigned' } }],
  ['签名校验未通过: HashMismatch', { signatures: { 'Packet.dll': 'HashMismatch' } }],
  ['下载系统组件恢复包失败（HTTP 404）', { download: async () => new Response('', { status: 404 }) }],
  ['网络连接失败', { download: () => fetch('http://127.0.0.1:1/') }],
  ['网络连接失败', { download: () => Promise.reject(new Error('net::ERR_PROXY_CONNECTION_FAILED')) }],
  ['网络请求超时', { download: () => Promise.reject(new DOMException('', 'TimeoutError')) }],
  ['网络请求超时', { download: () => Promise.reject(new DOMException('', 'AbortError')) }],
])('runs no components that fail with %s', async (reason, answers) => {
  await rm(helper)
  const result = await bindSystemRepair(createMachine(answers), build)(helper)
  expect(result).toMatchObject({ stage: 'component_restore', errorCode: 'ENOENT' })
  expect(result.message).toContain(`自动下载组网组件失败（${reason}）`)
  expect(ran).not.toContain('payload install-system-components')
  expect(await readdir(temporary)).toEqual([])
})
