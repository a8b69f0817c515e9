import { randomUUID } from 'node:crypto'
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync } from 'node:fs'
import { open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { renameOver, renameOverSync, type Patience } from './locked-files'

const TEMPORARY_ID = /\.([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.tmp$/

const runningIds = new Set<string>()
const lastWrites = new Map<string, Promise<void>>()

const discard = (file: string) => rm(file, { force: true }).catch(() => {})

/** Of the whole folder: the file that a killed client was writing may never be written again. */
export async function removeLeftovers(folder: string) {
  for (const name of await readdir(folder).catch(() => [])) {
    const id = TEMPORARY_ID.exec(name)?.[1]
    if (id && !runningIds.has(id)) await discard(path.join(folder, name))
  }
}

async function replaceFile(file: string, text: string) {
  await removeLeftovers(path.dirname(file))
  const id = randomUUID()
  const temporary = `${file}.${id}.tmp`
  runningIds.add(id)
  try {
    const handle = await open(temporary, 'wx', 0o600)
    try {
      await handle.writeFile(text)
      await handle.sync()
    } finally {
      await handle.close()
    }
    await renameOver(temporary, file)
  } catch (error) {
    await discard(temporary)
    throw error
  } finally {
    runningIds.delete(id)
  }
}

/** A reader sees the old file or the new one, whatever happens to this process in between. The folder must exist. */
export async function writeTextAtomic(file: string, text: string): Promise<void> {
  const write = () => replaceFile(file, text)
  // In turn: a write that waits for a lock would otherwise land on top of a later one.
  const own = lastWrites.get(file)?.then(write, write) ?? write()
  lastWrites.set(file, own)
  try {
    await own
  } finally {
    if (lastWrites.get(file) === own) lastWrites.delete(file)
  }
}

export const writeJsonAtomic = async (file: string, value: unknown): Promise<void> =>
  writeTextAtomic(file, JSON.stringify(value))

/** The same for text that must be on the disk before the next line runs. Makes the folder where it is missing. */
export function writeFileAtomicSync(file: string, text: string, patience?: Patience): void {
  mkdirSync(path.dirname(file), { recursive: true })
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
