import { chmodSync, existsSync } from 'node:fs'
import path from 'node:path'
import { systemComponents } from '../../main/helper/windows/system-install'

export type System = 'windows' | 'mac'

const macPrograms = ['vostrala-helper', 'vostrala-netcore', 'vostrala-netcli']

/** Files that the client needs but this repository doesn't build: programs, drivers and native modules. */
export const foreignFiles: Record<System, string[]> = {
  windows: [...systemComponents, 'keystate-win32.node'],
  mac: [...macPrograms, 'keystate-darwin.node', 'smappservice.node'],
}

/** Returns a sentence that names the files missing in the folder for these systems, or null if none is missing. */
export function describeMissing(folder: string, systems: System[]): string | null {
  const missing = systems
    .flatMap((system) => foreignFiles[system])
    .filter((name) => !existsSync(path.join(folder, name)))
  return missing.length > 0 ? `Put these files into ${folder} first: ${missing.join(', ')}` : null
}

/** Makes the programs executable. A download or a zip archive removes this mark, and macOS wouldn't start them. */
export function markPrograms(folder: string) {
  for (const name of macPrograms) chmodSync(path.join(folder, name), 0o755)
}
