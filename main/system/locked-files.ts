import { readFileSync, renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { errorCodeOf } from './error-code'

// Scanners, indexers and backups open every new file for a moment. Windows refuses to rename over a file that anybody
// has open, and to read one that somebody holds for themselves.

/** The pauses between the tries, in milliseconds. */
export type Patience = readonly number[]

const pauses = (count: number, milliseconds: number): Patience => Array(count).fill(milliseconds)

/** For work that stops the whole process and is repeated by itself. */
export const ONCE: Patience = []
/** For work that stops the whole process while it waits, and can be done again later. */
export const BRIEF = pauses(5, 15)
/** For work that stops nothing, or has no later chance. */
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

/** The same for work that stops nothing while it waits. */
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
