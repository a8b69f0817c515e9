import { readFileSync, renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { errorCodeOf } from './error-code'

// Virus scanners, indexers and backups open every new file for a moment. Windows refuses to replace a file that another
// program has open, and to read a file that another program has locked.

/** The pauses between the tries, in milliseconds. */
export type Patience = readonly number[]

const pauses = (count: number, milliseconds: number): Patience => Array(count).fill(milliseconds)

/** A single try. For synchronous work, which blocks the process, if it is repeated later anyway. */
export const ONCE: Patience = []
/** 75 ms in all. For synchronous work, which blocks the process while it waits, if it can be done again later. */
export const BRIEF = pauses(5, 15)
/** One second in all. For work that doesn't block the process, or that can't be done again later. */
export const PATIENT = pauses(40, 25)

const lockCodes: unknown[] = ['EBUSY', 'EPERM', 'EACCES']
const isLocked = (error: unknown) => lockCodes.includes(errorCodeOf(error))

export function retrySync<Result>(action: () => Result, patience: Patience): Result {
  for (const pause of patience) {
    try {
      return action()
    } catch (error) {
      if (!isLocked(error)) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
  }
  return action()
}

export const readTextSync = (file: string, patience = BRIEF): string =>
  retrySync(() => readFileSync(file, 'utf8'), patience)

export const renameOverSync = (from: string, to: string, patience = BRIEF): void =>
  retrySync(() => renameSync(from, to), patience)

/** Like `retrySync`, but doesn't block the process while it waits. */
export async function retryLocked<Result>(
  action: () => Promise<Result>,
  patience: Patience,
): Promise<Result> {
  for (const pause of patience) {
    try {
      return await action()
    } catch (error) {
      if (!isLocked(error)) throw error
    }
    await new Promise((resolve) => setTimeout(resolve, pause))
  }
  return action()
}

export const renameOver = (from: string, to: string): Promise<void> =>
  retryLocked(() => rename(from, to), PATIENT)
