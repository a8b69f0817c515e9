import path from 'node:path'
import { windowsTool } from '../../system/windows-tool'
import type { Edition } from './editions'
import { readRegistryPath } from './registry'

/** The files that a room's network needs. They lie in one folder, the helper among them. */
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

function registeredFolder(machine: Machine, edition: Edition): string | null {
  const program = windowsTool(machine.env, 'reg.exe')
  const reg = (...args: string[]) => machine.runSync(program, args)
  try {
    const folder = readRegistryPath(reg, `HKLM\\SOFTWARE\\${edition.productKey}`, 'SystemInstallLocation')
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
