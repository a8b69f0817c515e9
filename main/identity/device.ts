import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { powerShellProgram } from '../helper/windows/powershell'
import type { OptionalProbes } from '../system/optional-probes'
import { windowsTool } from '../system/windows-tool'

const UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/i
/** Names the kind and the version of the hash. */
const HASH_PREFIX = 'vostrala/device/v1'

interface Machine {
  platform: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  runOptionalProbe: OptionalProbes['runOptionalProbe']
  readText?: (file: string) => Promise<string>
}

/** Mainboards without an id of their own return only zeros, or only the digit f. */
const isPlaceholder = (id: string) => /^(0*|f*)$/.test(id.replace(/[^0-9a-f]/g, ''))

async function windowsId({ env = process.env, runOptionalProbe: run }: Machine): Promise<string> {
  const find = (text: string) => UUID.exec(text)?.[0].toLowerCase() ?? ''
  const query = '(Get-CimInstance Win32_ComputerSystemProduct).UUID'
  const sources: [string, string, string[]][] = [
    ['machine_id_wmic', windowsTool(env, 'wbem', 'wmic.exe'), ['csproduct', 'get', 'uuid']],
    ['machine_id_powershell', powerShellProgram(env), ['-NoProfile', '-NonInteractive', '-Command', query]],
  ]
  for (const [probe, file, args] of sources) {
    const id = find(await run(probe, file, args))
    if (!isPlaceholder(id)) return id
  }
  const guid = ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid']
  return find(await run('machine_id_registry', windowsTool(env, 'reg.exe'), guid))
}

async function readMachineId(machine: Machine): Promise<string> {
  const { platform, runOptionalProbe, readText } = machine
  if (platform === 'win32') return windowsId(machine)
  if (platform === 'darwin') {
    const args = ['-rd1', '-c', 'IOPlatformExpertDevice']
    const text = await runOptionalProbe('machine_id_ioreg', '/usr/sbin/ioreg', args)
    return /"IOPlatformUUID"\s*=\s*"([^"]*)"/.exec(text)?.[1]?.toLowerCase() ?? ''
  }
  const read = readText ?? ((file: string) => readFile(file, 'utf8'))
  const text = await read('/etc/machine-id').catch(() => read('/var/lib/dbus/machine-id').catch(() => ''))
  return text.trim().toLowerCase()
}

/** Returns a hash that identifies this machine without revealing its id, or an empty string if it has no id. */
export function createDeviceHash(machine: Machine): () => Promise<string> {
  let hash: Promise<string> | null = null
  return () =>
    (hash ??= readMachineId(machine).then((id) =>
      isPlaceholder(id) ? '' : createHash('sha256').update(`${HASH_PREFIX}${id}`).digest('hex'),
    ))
}
