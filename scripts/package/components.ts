import { chmodSync, existsSync } from 'node:fs'
import path from 'node:path'
import { systemComponents } from '../../main/helper/windows/system-install'

export type System = 'windows' | 'mac'

const macPrograms = ['vostrala-helper', 'vostrala-netcore', 'vostrala-netcli']

/** What the client needs on a machine and this repository doesn't make: programs, drivers and native modules. */
export const foreignFiles: Record<System, string[]> = {
  windows: [...systemComponents, 'keystate-win32.node'],
  mac: [...macPrograms, 'keystate-darwin.node', 'smappservice.node'],
}

/** A sentence about what the folder lacks for these systems, or null. */
export function describeMissing(folder: string, systems: System[]): string | null {
  const missing = systems
    .flatMap((system) => foreignFiles[system])
    .filter((name) => !existsSync(path.join(folder, name)))
  return missing.length > 0 ? `Put these files into ${folder} first: ${missing.join(', ')}` : null
}

/** Programs that were downloaded or came in a zip archive have lost this mark, and macOS would start none of them. */
export function markPrograms(folder: string) {
  for (const name of macPrograms) chmodSync(path.join(folder, name), 0o755)
}
