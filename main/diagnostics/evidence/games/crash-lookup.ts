import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { windowsTool } from '../../../system/windows-tool'
import { readCodePage } from '../code-page'
import { thisMachine, type Machine } from '../machine'
import { findWindowsCrash, type CrashSearch, type WindowsCrash } from './windows-crash-events'

const MINUTE_MS = 60_000
const DAY_MS = 86_400_000

export type GameCrashRecord = WindowsCrash | { kind: 'crash' | 'hang'; file: string }

async function searchEventLog(search: CrashSearch, { env, run }: Machine): Promise<GameCrashRecord | null> {
  const window = Math.min(Math.max(search.to - search.from, 0) + MINUTE_MS, DAY_MS)
  const ids = 'EventID=1000 or EventID=1001 or EventID=1002'
  const query = `*[System[(${ids}) and TimeCreated[timediff(@SystemTime) <= ${Math.round(window)}]]]`
  const { error, stdout } = await run(
    windowsTool(env, 'wevtutil.exe'),
    ['qe', 'Application', `/q:${query}`, '/f:xml', '/rd:true', '/c:80'],
    { timeout: 4000, maxBuffer: 8_388_608, encoding: 'latin1' },
  )
  // Null would mean that there was no crash. A log that can't be read doesn't prove that.
  if (error) throw error
  return findWindowsCrash(await readCodePage(stdout), search)
}

async function searchReports({ name, from, to }: CrashSearch, home: string): Promise<GameCrashRecord | null> {
  const folder = path.join(home, 'Library', 'Logs', 'DiagnosticReports')
  for (const file of await readdir(folder)) {
    const extension = /\.(ips|crash|hang)$/.exec(file)?.[1]
    if (!extension || !(file.startsWith(`${name}-`) || file.startsWith(`${name}_`))) continue
    // The system moves old reports away. A report that is gone by now is skipped.
    const writtenAt = await stat(path.join(folder, file)).then(
      ({ mtimeMs }) => mtimeMs,
      () => 0,
    )
    if (writtenAt >= from && writtenAt <= to + MINUTE_MS)
      return { kind: extension === 'hang' ? 'hang' : 'crash', file }
  }
  return null
}

/** Returns the system's record of a crash or hang, or null if there is none. Rejects if the records can't be read. */
export async function lookupGameCrash(
  search: CrashSearch,
  machine: Machine = thisMachine,
  home: string = homedir(),
): Promise<GameCrashRecord | null> {
  if (machine.platform === 'win32') return searchEventLog(search, machine)
  return machine.platform === 'darwin' ? searchReports(search, home) : null
}
