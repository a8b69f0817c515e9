import { createRequire } from 'node:module'
import path from 'node:path'
import type Iconv from 'iconv-lite'
import type { Edition } from './editions'

/** What must stand beside the helper for a room's network to work. */
export const systemComponents = [
  'vostrala-helper.exe',
  'vostrala-netcore.exe',
  'vostrala-netcli.exe',
  'wintun.dll',
  'Packet.dll',
  'WinDivert64.sys',
  'WinDivert.dll',
]

interface Machine {
  env: NodeJS.ProcessEnv
  exists: (file: string) => boolean
  /** Runs a program to its end within a second; throws when that fails. */
  runSync: (file: string, args: string[]) => Buffer
}

const DRIVE_QUALIFIED = /^[A-Za-z]:\\/
const CODE_PAGES = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Nls\\CodePage'

const readValue = (output: string, name: string) =>
  new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(output)?.[1]

/** `reg.exe` prints in the code page of the console, which differs from machine to machine. */
function queryRegistry(machine: Machine, key: string, name: string): string | undefined {
  const reg = path.win32.join(machine.env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe')
  const query = (queriedKey: string, value: string) =>
    machine.runSync(reg, ['query', queriedKey, '/v', value])
  const output = query(key, name)
  if (output.every((byte) => byte < 0x80)) return readValue(output.toString('ascii'), name)
  const page = readValue(query(CODE_PAGES, 'OEMCP').toString('latin1'), 'OEMCP')
  const encoding = page === '65001' ? 'utf8' : `cp${page}`
  // Its tables are larger than all the rest of this process, and hardly any start needs them.
  const iconv = createRequire(import.meta.url)('iconv-lite') as typeof Iconv
  return readValue(iconv.decode(output, iconv.encodingExists(encoding) ? encoding : 'cp936'), name)
}

function registeredFolder(machine: Machine, edition: Edition): string | null {
  try {
    const folder = queryRegistry(machine, `HKLM\\SOFTWARE\\${edition.productKey}`, 'SystemInstallLocation')
    return folder && DRIVE_QUALIFIED.test(folder) ? folder : null
  } catch {
    return null
  }
}

/** The resources folder of the installation that the system service runs from. */
export function systemInstallResourcesDir(edition: Edition, machine: Machine): string {
  const registered = registeredFolder(machine, edition)
  if (registered) return path.win32.join(registered, 'resources')
  const systemRoot = machine.env.SystemRoot || 'C:\\Windows'
  const programFiles = machine.env.ProgramFiles
  const onSystemDrive = path.win32.join(path.win32.parse(systemRoot).root, 'Program Files')
  const parents = [
    programFiles && DRIVE_QUALIFIED.test(programFiles) ? programFiles : onSystemDrive,
    onSystemDrive,
    systemRoot,
  ]
  const places = parents.map((parent) => path.win32.join(parent, edition.systemFolder, 'resources'))
  return places.find(machine.exists) ?? places[0]!
}
