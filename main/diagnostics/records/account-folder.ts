import { lstat, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { errorCodeOf } from '../../system/error-code'
import { BRIEF, retryLocked } from '../../system/locked-files'
import { readRegularFile } from '../../system/regular-file'
import { removeLeftovers, writeTextAtomic } from '../../system/write-json'

const orMissing =
  <Missing>(instead: Missing) =>
  (error: unknown): Missing => {
    if (errorCodeOf(error) === 'ENOENT') return instead
    throw error
  }

export type AccountFolder = Awaited<ReturnType<typeof openAccountFolder>>

/**
 * A folder of records that belong to one account. Open it anew for each operation: it can be replaced at any time, and
 * through a link the records would land in, or be deleted from, a place that isn't ours. `refusal` is the error then.
 * Opening creates nothing; it removes the halves of files that a killed client was writing.
 */
export async function openAccountFolder(directory: string, refusal: string) {
  async function isThere(): Promise<boolean> {
    const stat = await lstat(directory).catch(orMissing(null))
    if (stat && !stat.isDirectory()) throw new Error(refusal)
    return stat !== null
  }
  if (await isThere()) await removeLeftovers(directory)

  return {
    /** Nothing where the folder is missing. */
    names: (): Promise<string[]> => readdir(directory).catch(orMissing([])),

    /** Null when there is no such file. Rejects for a link, for anything else that is no file, and above `maxBytes`. */
    read: (name: string, maxBytes: number): Promise<string | null> =>
      retryLocked(() => readRegularFile(path.join(directory, name), maxBytes), BRIEF).catch(orMissing(null)),

    /** Replaces the file whole or not at all. */
    async write(name: string, text: string): Promise<void> {
      await isThere()
      await writeTextAtomic(path.join(directory, name), text)
    },

    remove: (name: string): Promise<void> => rm(path.join(directory, name), { force: true }),
  }
}
