import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { onTestFinished, vi } from 'vitest'

/** The flag with which Node.js opens a file on Windows and shares it with nobody. */
const EXCLUSIVE = 0x1000_0000

function holdOnWindows(file: string, isExclusive: boolean) {
  const handle = fs.openSync(file, isExclusive ? EXCLUSIVE : 'r')
  return () => fs.closeSync(handle)
}

/** Other systems know no such locks, so the calls answer as they do on Windows. */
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
 * Another program has the file open: it can't be renamed or replaced, and with `isExclusive` not read either. The
 * synchronous pauses of whoever waits for it take no time and are added up; after `forMs` of them it lets go.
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
