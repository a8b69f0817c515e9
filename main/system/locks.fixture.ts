import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { onTestFinished, vi } from 'vitest'

/** The flag with which Node.js opens a file on Windows so that no other program can open it. */
const EXCLUSIVE = 0x1000_0000

function holdOnWindows(file: string, isExclusive: boolean) {
  const handle = fs.openSync(file, isExclusive ? EXCLUSIVE : 'r')
  return () => fs.closeSync(handle)
}

/** Other systems have no such locks, so the file functions are replaced by ones that fail as they do on Windows. */
function holdElsewhere(file: string, isExclusive: boolean) {
  const { readFileSync, renameSync } = fs
  const { rename } = fs.promises
  function check(code: string, ...files: unknown[]) {
    if (files.includes(file)) throw Object.assign(new Error(`${code}: ${file}`), { code })
  }
  fs.readFileSync = ((...args: Parameters<typeof readFileSync>) => {
    if (isExclusive) check('EBUSY', args[0])
    return readFileSync(...args)
  }) as typeof readFileSync
  fs.renameSync = (from, to) => {
    check('EPERM', from, to)
    renameSync(from, to)
  }
  fs.promises.rename = async (from, to) => {
    check('EPERM', from, to)
    await rename(from, to)
  }
  syncBuiltinESMExports()
  return () => {
    Object.assign(fs, { readFileSync, renameSync })
    Object.assign(fs.promises, { rename })
    syncBuiltinESMExports()
  }
}

/**
 * Acts as another program that has the file open: it can't be renamed or replaced, and with `isExclusive` it can't be
 * read. Synchronous pauses take no time in the test but are added up. After `forMs` of them the file is released.
 */
export function holdFile(file: string, { isExclusive = false, forMs = Infinity } = {}) {
  let letGo: (() => void) | null = (process.platform === 'win32' ? holdOnWindows : holdElsewhere)(
    file,
    isExclusive,
  )
  const lock = {
    waitedMs: 0,
    release() {
      letGo?.()
      letGo = null
      pause.mockRestore()
    },
  }
  const pause = vi.spyOn(Atomics, 'wait').mockImplementation((_cells, _index, _value, milliseconds) => {
    lock.waitedMs += milliseconds!
    if (lock.waitedMs >= forMs) lock.release()
    return 'timed-out'
  })
  onTestFinished(lock.release)
  return lock
}
