import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdtemp, open, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { isRecord, isText } from '../../ipc/read'
import { PATIENT, retryLocked } from '../../system/locked-files'
import type { ProcessRunner } from '../../system/process-runner'
import { systemComponentsUrl, type ClientBuild } from './downloads'
import { powerShellFailure, runPowerShell } from './powershell'
import { systemComponents } from './system-install'

interface Machine {
  run: ProcessRunner
  env: NodeJS.ProcessEnv
  fetch: (url: string, init: RequestInit) => Promise<Response>
}

interface SystemComponentsManifest {
  download_url: string
  sha256: string
  size_bytes: number
}

export interface RestoredComponents {
  helper: string
  payload: string
  cleanUp: () => Promise<void>
}

const HELPER = 'vostrala-helper.exe'
const MAX_BUNDLE = 134_217_728
const EXPAND = 'Expand-Archive -LiteralPath $VslInput.archive -DestinationPath $VslInput.payload -Force'
const READ_SIGNATURES = `
$statuses = foreach ($file in $VslInput.files) { (Get-AuthenticodeSignature -LiteralPath $file).Status.ToString() }
[Console]::Out.Write($statuses -join ' ')`
/** The names of files that Windows runs or loads, or that tell it where to load libraries from. */
const PROGRAM_NAME = /\.(?:exe|dll|sys|drv|ocx|cpl|com|scr|msi|bat|cmd|ps1|vbs|js|manifest|config|local)$/i

function readManifest(value: unknown): SystemComponentsManifest {
  const isValid =
    isRecord(value) &&
    isText(value.download_url) &&
    isText(value.sha256) &&
    /^[0-9a-f]{64}$/i.test(value.sha256) &&
    typeof value.size_bytes === 'number' &&
    value.size_bytes > 0 &&
    value.size_bytes <= MAX_BUNDLE
  if (!isValid) throw new Error('系统组件恢复包元数据无效')
  return value as unknown as SystemComponentsManifest
}

async function queryManifest(build: ClientBuild, machine: Machine): Promise<SystemComponentsManifest> {
  const url = systemComponentsUrl(build)
  if (!url) throw new Error('无效的系统组件恢复地址')
  const reply = await machine.fetch(url.href, { cache: 'no-store', signal: AbortSignal.timeout(15_000) })
  if (!reply.ok) throw new Error(`查询系统组件恢复包失败（HTTP ${reply.status}）`)
  return readManifest(await reply.json().catch(() => null))
}

async function download(manifest: SystemComponentsManifest, file: string, machine: Machine) {
  // The shell must not cache the file: a damaged copy would be refused again at each try.
  const reply = await machine.fetch(manifest.download_url, {
    cache: 'no-store',
    signal: AbortSignal.timeout(120_000),
  })
  if (!reply.ok || !reply.body) throw new Error(`下载系统组件恢复包失败（HTTP ${reply.status}）`)
  const hash = createHash('sha256')
  const handle = await open(file, 'wx')
  let size = 0
  try {
    for await (const chunk of reply.body) {
      size += chunk.byteLength
      if (size > MAX_BUNDLE) throw new Error('系统组件恢复包超过大小限制')
      hash.update(chunk)
      await handle.writeFile(chunk)
    }
  } finally {
    await handle.close()
  }
  if (size !== manifest.size_bytes || hash.digest('hex') !== manifest.sha256.toLowerCase())
    throw new Error('系统组件恢复包完整性校验失败')
}

async function expand(archive: string, payload: string, machine: Machine) {
  const { run, env } = machine
  const expanded = await runPowerShell(run, env, {
    text: EXPAND,
    input: { archive, payload },
    timeout: 60_000,
  })
  if (expanded.error) throw powerShellFailure(expanded.error)
  const missing = systemComponents.find((name) => !existsSync(path.join(payload, name)))
  if (missing) throw new Error(`系统组件恢复包缺少文件: ${missing}`)
}

async function isProgram(file: string): Promise<boolean> {
  if (PROGRAM_NAME.test(file)) return true
  const handle = await retryLocked(() => open(file), PATIENT)
  try {
    // Windows loads a library whatever its file is called, so the content decides: every program begins with "MZ".
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(2), 0, 2, 0)
    return buffer.toString('latin1', 0, bytesRead) === 'MZ'
  } finally {
    await handle.close()
  }
}

/** Removes all other programs. The components run as administrator and would load libraries that lie beside them. */
async function removeOtherPrograms(payload: string) {
  const components = new Set(systemComponents.map((name) => path.join(payload, name).toLowerCase()))
  for (const entry of await readdir(payload, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath, entry.name)
    if (entry.isDirectory() || components.has(file.toLowerCase())) continue
    try {
      if (await isProgram(file)) await retryLocked(() => rm(file, { force: true }), PATIENT)
    } catch (error) {
      throw new Error(`系统组件恢复包中有多余文件：${entry.name}`, { cause: error })
    }
  }
}

/**
 * Checks the signatures. The helper needs a valid one: it runs as administrator, and its digest comes from the same
 * server as the file. Other components are refused only if they were changed after signing: drivers' libraries are
 * often unsigned.
 */
async function checkSignatures(payload: string, { run, env }: Machine) {
  const { error, stdout } = await runPowerShell(run, env, {
    text: READ_SIGNATURES,
    input: { files: systemComponents.map((name) => path.join(payload, name)) },
    timeout: 30_000,
  })
  if (error) throw powerShellFailure(error)
  const statuses = stdout.trim().split(' ')
  const refused = statuses.find((status, place) =>
    systemComponents[place] === HELPER ? status !== 'Valid' : status === 'HashMismatch',
  )
  if (refused !== undefined) throw new Error(`签名校验未通过: ${refused}`)
}

/** Replaces the shell's English words for a broken connection, because the user reads them. */
function inUserWords(error: unknown): never {
  const { name, message } = error as Error
  // Only the time limit aborts these requests, so an abort means a timeout.
  if (name === 'TimeoutError' || name === 'AbortError') throw new Error('网络请求超时', { cause: error })
  const isOffline = error instanceof TypeError || message.startsWith('net::')
  throw isOffline ? new Error('网络连接失败', { cause: error }) : error
}

/** Downloads the helper and the other components into a new folder. Rejects with a sentence for the user. */
export async function restoreSystemComponents(
  build: ClientBuild,
  machine: Machine,
): Promise<RestoredComponents> {
  const manifest = await queryManifest(build, machine).catch(inUserWords)
  const folder = await mkdtemp(path.join(tmpdir(), 'vsl-system-restore-'))
  const cleanUp = () => rm(folder, { recursive: true, force: true }).catch(() => {})
  try {
    const archive = path.join(folder, 'bundle.zip')
    const payload = path.join(folder, 'payload')
    const helper = path.join(payload, HELPER)
    await download(manifest, archive, machine).catch(inUserWords)
    await expand(archive, payload, machine)
    await removeOtherPrograms(payload)
    await checkSignatures(payload, machine)
    return { helper, payload, cleanUp }
  } catch (error) {
    await cleanUp()
    throw error
  }
}
