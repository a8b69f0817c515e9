import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { OptionalProbes } from '../system/optional-probes'

const UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/i
/** Names the kind and the version of the hash. */
const HASH_PREFIX = 'vostrala/device/v1'

interface Machine {
  platform: NodeJS.Platform
  runOptionalProbe: OptionalProbes['runOptionalProbe']
  readText?: (file: string) => Promise<string>
}

/** Boards without an id of their own answer with zeros or with all bits set. */
const isPlaceholder = (id: string) => /^(0*|f*)$/.test(id.replace(/[^0-9a-f]/g, ''))

async function windowsId(run: Machine['runOptionalProbe']): Promise<string> {
  const find = (text: string) => UUID.exec(text)?.[0].toLowerCase() ?? ''
  const query = '(Get-CimInstance Win32_ComputerSystemProduct).UUID'
  const sources: [string, string, string[]][] = [
    ['machine_id_wmic', 'wmic', ['csproduct', 'get', 'uuid']],
    ['machine_id_powershell', 'powershell', ['-NoProfile', '-NonInteractive', '-Command', query]],
  ]
  for (const [probe, file, args] of sources) {
    const id = find(await run(probe, file, args))
    if (!isPlaceholder(id)) return id
  }
  const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography'
  return find(await run('machine_id_registry', 'reg', ['query', key, '/v', 'MachineGuid']))
}

async function readMachineId({ platform, runOptionalProbe, readText }: Machine): Promise<string> {
  if (platform === 'win32') return windowsId(runOptionalProbe)
  if (platform === 'darwin') {
    const args = ['-rd1', '-c', 'IOPlatformExpertDevice']
    const text = await runOptionalProbe('machine_id_ioreg', '/usr/sbin/ioreg', args)
    return /"IOPlatformUUID"\s*=\s*"([^"]*)"/.exec(text)?.[1]?.toLowerCase() ?? ''
  }
  const read = readText ?? ((file: string) => readFile(file, 'utf8'))
  const text = await read('/etc/machine-id').catch(() => read('/var/lib/dbus/machine-id').catch(() => ''))
  return text.trim().toLowerCase()
}

/** Tells this machine from others without telling which one it is; empty when it has no id of its own. */
export function createDeviceHash(machine: Machine): () => Promise<string> {
  let hash: Promise<string> | null = null
  return () =>
    (hash ??= readMachineId(machine).then((id) =>
      isPlaceholder(id) ? '' : createHash('sha256').update(`${HASH_PREFIX}${id}`).digest('hex'),
    ))
}
