import { randomUUID } from 'node:crypto'
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { BRIEF, renameOver, renameOverSync, retrySync, type Patience } from './locked-files'

// Waiting for the disk on the main process's thread would block the input of every window. Files are therefore written
// asynchronously, except at quit, when there is no later chance: `writeFileAtomicSync`.

interface Write {
  file: string
  temporary: string
  /** True if the write is abandoned or outdated. It then ends without an error and changes nothing. */
  isOvertaken: boolean
}

/** All writes that are running or waiting, in order, each with a promise of its end. */
const writes = new Map<Write, Promise<void>>()

const TEMPORARY_NAME = /\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/

const discard = (file: string) => rm(file, { force: true }).catch(() => {})

/** Removes temporary files of killed clients from the whole folder, since their targets may never be written again. */
export async function removeLeftovers(folder: string) {
  for (const name of await readdir(folder).catch(() => [])) {
    const isOurs = [...writes.keys()].some(({ temporary }) => path.basename(temporary) === name)
    if (TEMPORARY_NAME.test(name) && !isOurs) await discard(path.join(folder, name))
  }
}

async function fill(temporary: string, text: string) {
  const handle = await open(temporary, 'wx', 0o600)
  try {
    await handle.writeFile(text)
    await handle.sync()
  } finally {
    await handle.close()
  }
}

async function replaceFile(write: Write, text: string) {
  const { file, temporary } = write
  const folder = path.dirname(file)
  try {
    if (!write.isOvertaken) await mkdir(folder, { recursive: true, mode: 0o700 })
    await removeLeftovers(folder)
    if (!write.isOvertaken) await fill(temporary, text)
    if (!write.isOvertaken) await renameOver(temporary, file)
  } catch (error) {
    if (!write.isOvertaken) throw error
  } finally {
    await discard(temporary)
  }
}

/**
 * Replaces a file so that a reader sees the old content or the new one, even if this process is killed meanwhile.
 * Creates the folder if it is missing. Writes to the same file are done in the order of the calls.
 */
export function writeTextAtomic(file: string, text: string): Promise<void> {
  const write = { file, temporary: `${file}.${randomUUID()}.tmp`, isOvertaken: false }
  const [, before] = [...writes].findLast(([earlier]) => earlier.file === file) ?? []
  const run = () => replaceFile(write, text)
  const own = (before ? before.then(run, run) : run()).finally(() => writes.delete(write))
  writes.set(write, own)
  return own
}

export const writeJsonAtomic = async (file: string, value: unknown): Promise<void> =>
  writeTextAtomic(file, JSON.stringify(value))

function overtake(concerns: (file: string) => boolean) {
  const overtaken = [...writes].filter(([{ file }]) => concerns(file))
  for (const [write] of overtaken) write.isOvertaken = true
  return overtaken
}

/** Abandons all unfinished writes to these files. Resolves once none of them touches the disk any more. */
export async function abandonWrites(concerns: (file: string) => boolean): Promise<void> {
  const abandoned = overtake(concerns)
  await Promise.allSettled(abandoned.map(([, end]) => end))
}

/** Writes the text to the disk before it returns. Overtakes all unfinished writes of `writeTextAtomic` to this file. */
export function writeFileAtomicSync(file: string, text: string, patience: Patience = BRIEF): void {
  // Removes the temporary files of older writes, so that no older write can replace `file` after this one.
  for (const [write] of overtake((other) => other === file))
    retrySync(() => rmSync(write.temporary, { force: true }), patience)
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  // Synchronous writes never overlap, so all can use the same name, and files of killed clients don't pile up. The file
  // is always created anew: an old one would keep its mode, and a link would lead to another file.
  const temporary = `${file}.tmp`
  rmSync(temporary, { force: true })
  const handle = openSync(temporary, 'wx', 0o600)
  try {
    try {
      // `writeSync` can't be used: on a full disk it may write only a part of the text, without an error.
      writeFileSync(handle, text)
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
    renameOverSync(temporary, file, patience)
  } catch (error) {
    try {
      rmSync(temporary, { force: true })
    } catch {
      // Only the first error is thrown. The next write removes the temporary file.
    }
    throw error
  }
}
