import { randomUUID } from 'node:crypto'
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { BRIEF, renameOver, renameOverSync, retrySync, type Patience } from './locked-files'

// The main process's own thread serves the input of every window, so what is written while the client runs never waits
// for the disk there. Only the way out does, where nothing else has a later chance: `writeFileAtomicSync`.

interface Write {
  file: string
  temporary: string
  /** Something newer holds for this file. The write ends as if it had landed just before that. */
  isOvertaken: boolean
}

/** What is under way or waits for its turn, in order, with its end. */
const writes = new Map<Write, Promise<void>>()

const TEMPORARY_NAME = /\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/

const discard = (file: string) => rm(file, { force: true }).catch(() => {})

/** Of the whole folder: the file that a killed client was writing may never be written again. */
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
 * A reader sees the old file or the new one, whatever happens to this process in between. Makes the folder where it is
 * missing. Writes of one file land in the order in which they were asked for.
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

/** Gives up what is being written to these files. Resolves once none of it touches the disk any more. */
export async function abandonWrites(concerns: (file: string) => boolean): Promise<void> {
  const abandoned = overtake(concerns)
  await Promise.allSettled(abandoned.map(([, end]) => end))
}

/** For text that must be on the disk before the next line runs. It replaces what `writeTextAtomic` still writes. */
export function writeFileAtomicSync(file: string, text: string, patience: Patience = BRIEF): void {
  // An older rename may already be with the system: without its file it fails there.
  for (const [write] of overtake((other) => other === file))
    retrySync(() => rmSync(write.temporary, { force: true }), patience)
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  // Such writes never overlap, so one name serves, and what a killed client left doesn't pile up. The file is made
  // anew: an old one would keep its mode, and a link would lead elsewhere.
  const temporary = `${file}.tmp`
  rmSync(temporary, { force: true })
  const handle = openSync(temporary, 'wx', 0o600)
  try {
    try {
      // Not the bare write, which stops halfway on a full disk and says nothing.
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
      // The first error is the one to tell; the next write removes the file.
    }
    throw error
  }
}
