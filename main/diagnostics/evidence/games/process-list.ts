import path from 'node:path'
import type { CatalogGame } from '@vostrala/api/records/catalog'
import { isText } from '../../../ipc/read'
import { windowsTool } from '../../../system/windows-tool'
import { readCodePage } from '../code-page'
import { thisMachine, type Machine } from '../machine'

const LIMITS = { timeout: 4000, maxBuffer: 8_388_608, encoding: 'latin1' } as const
/** At most this many games are examined more closely at the same time. */
export const MOST_GAMES = 4

export interface GameProcess {
  pid: number
  name: string
}

export const isPid = (pid: unknown): pid is number => Number.isSafeInteger(pid) && Number(pid) > 0

export interface ProcessRow extends GameProcess {
  memKb: number | null
}

function readWindowsRow(line: string): ProcessRow | null {
  const [name, pid, , , memory = ''] = Array.from(line.matchAll(/"([^"]*)"/g), ([, field]) => field!)
  if (!name || !pid || !Number.isSafeInteger(Number(pid))) return null
  // The separators and the unit depend on the language of Windows, so only the digits are read.
  const digits = memory.replaceAll(/\D/g, '')
  return { pid: Number(pid), name, memKb: digits ? Number(digits) : null }
}

function readRow(line: string): ProcessRow | null {
  const [, pid, resident, command] = /^\s*(\d+)\s+(\d+)\s+(.+)$/.exec(line) ?? []
  return command ? { pid: Number(pid), name: path.posix.basename(command), memKb: Number(resident) } : null
}

/** Returns all processes of the machine. Rejects with the error of the runner if the query fails. */
export async function listProcesses({ platform, env, run }: Machine = thisMachine): Promise<ProcessRow[]> {
  const isWindows = platform === 'win32'
  const { error, stdout } = isWindows
    ? await run(windowsTool(env, 'tasklist.exe'), ['/FO', 'CSV', '/NH'], LIMITS)
    : await run('/bin/ps', ['-axo', 'pid=,rss=,comm='], LIMITS)
  if (error) throw error
  const read = isWindows ? readWindowsRow : readRow
  const lines = (await readCodePage(stdout)).split(/\r?\n/)
  return lines.flatMap((line) => read(line) ?? [])
}

/** Returns the code of the catalog's game for each program name. */
export function gameProcessTargets(games: CatalogGame[], platform: NodeJS.Platform): Map<string, string> {
  const targets = new Map<string, string>()
  for (const { code, process_win: windows, process_mac: mac } of games) {
    const names: unknown = platform === 'win32' ? windows : platform === 'darwin' ? mac : []
    // The catalog comes from the server, and its program names haven't been checked before.
    for (const name of Array.isArray(names) ? names : [])
      if (name && isText(name)) targets.set(platform === 'win32' ? name.toLowerCase() : name, code)
  }
  return targets
}
