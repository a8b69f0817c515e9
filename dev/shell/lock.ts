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

/** Tells a process from a later one that got the same number, where the system says when it started. */
function birthOf(pid: number | string) {
  try {
    // The name in brackets may hold blanks; the 20th field behind it is the start time.
    return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')[19]!
  } catch {
    return ''
  }
}

function isAlive(holder: string) {
  // Whoever takes the lock this very moment has not written yet.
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

/** Null when the lock is free, as it may have become this very moment. */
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
 * One running client for each user-data folder. A later start leaves a file with its arguments and is refused;
 * the first one finds it. Returns what gives the lock back, or null.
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
  // What an earlier run never read is no start of now.
  for (const name of readdirSync(inbox)) rmSync(path.join(inbox, name), { force: true })
  // On Windows a watch under a shortened name (ADMINI~1, as in TEMP) can abort the process.
  const watcher = watch(realpathSync.native(inbox), readInbox).unref()

  return () => {
    watcher.close()
    rmSync(lock, { force: true })
  }
}
