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
 * Opens a folder with records of one account. Throws `refusal` if the path is anything but a folder: through a link,
 * records would be written to or deleted from a foreign place. A link can replace the folder at any time, so the folder
 * must be opened again for each operation. Opening doesn't create the folder, but removes unfinished files of a killed
 * client.
 */
export async function openAccountFolder(directory: string, refusal: string) {
  async function isThere(): Promise<boolean> {
    const stat = await lstat(directory).catch(orMissing(null))
    if (stat && !stat.isDirectory()) throw new Error(refusal)
    return stat !== null
  }
  if (await isThere()) await removeLeftovers(directory)

  return {
    /** Returns an empty list if the folder is missing. */
    names: (): Promise<string[]> => readdir(directory).catch(orMissing([])),

    /** Returns null if the file is missing. Rejects if it is larger than `maxBytes`, or if it isn't a regular file. */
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
