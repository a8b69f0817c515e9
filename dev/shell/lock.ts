import {
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

export interface SecondStart {
  args: string[]
  directory: string
  data: unknown
}

/** Returns the start time of a process, which tells it from a later one with the same id. Empty if it is unknown. */
function birthOf(pid: number | string) {
  try {
    // The program's name in brackets may contain spaces. The start time is the 20th field after it.
    return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')[19]!
  } catch {
    return ''
  }
}

function isAlive(holder: string) {
  // The lock file is still empty if another process has just created it and is about to write its id.
  if (holder === '') return true
  const [pid = '', birth = ''] = holder.split(' ')
  try {
    process.kill(Number(pid), 0)
  } catch {
    return false
  }
  return birth === birthOf(pid)
}

const lockFile = (folder: string) => path.join(folder, 'SingletonLock')

/** Returns the content of the lock file. Null if there is no file, because the lock is free. */
function readHolder(lock: string) {
  try {
    return readFileSync(lock, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return null
  }
}

export function isLocked(folder: string) {
  const holder = readHolder(lockFile(folder))
  return holder !== null && isAlive(holder)
}

/**
 * Makes sure that only one client uses a user-data folder. Returns a function that releases the lock. If another client
 * has the lock, leaves a file with `mine` for that client and returns null.
 */
export function takeLock(folder: string, mine: SecondStart, onSecondStart: (start: SecondStart) => void) {
  const lock = lockFile(folder)
  const inbox = path.join(folder, 'SingletonInbox')
  mkdirSync(inbox, { recursive: true })

  for (;;) {
    try {
      writeFileSync(lock, `${process.pid} ${birthOf(process.pid)}`, { flag: 'wx' })
      break
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    const holder = readHolder(lock)
    if (holder === null) continue
    if (isAlive(holder)) {
      const letter = path.join(inbox, `${process.pid}.json`)
      writeFileSync(`${letter}.new`, JSON.stringify(mine))
      renameSync(`${letter}.new`, letter)
      return null
    }
    rmSync(lock, { force: true })
  }

  function readInbox() {
    for (const name of readdirSync(inbox).filter((entry) => entry.endsWith('.json'))) {
      const letter = path.join(inbox, name)
      const start = JSON.parse(readFileSync(letter, 'utf8')) as SecondStart
      rmSync(letter)
      onSecondStart(start)
    }
  }
  // These files were left for an earlier client, which ended before it could read them.
  for (const name of readdirSync(inbox)) rmSync(path.join(inbox, name), { force: true })
  // On Windows, watching a folder by a shortened name (ADMINI~1, as in TEMP) can abort the process.
  const watcher = watch(realpathSync.native(inbox), readInbox).unref()

  return () => {
    watcher.close()
    rmSync(lock, { force: true })
  }
}
