import { randomUUID } from 'node:crypto'
import { open, rename, rm } from 'node:fs/promises'
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'

/** A reader sees the old file or the new one, whatever happens to this process in between. */
export async function writeJsonAtomic(file: string, value: unknown): Promise<void> {
  const temporary = `${file}.${randomUUID()}.tmp`
  const handle = await open(temporary, 'wx', 0o600)
  try {
    try {
      await handle.writeFile(JSON.stringify(value))
      await handle.sync()
    } finally {
      await handle.close()
    }
    await rename(temporary, file)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** The same for text that must be on the disk before the next line runs: preferences and caches at quit. */
export function writeFileAtomicSync(file: string, text: string): void {
  // One name for all: what a killed client leaves behind is written over by the next.
  const temporary = `${file}.tmp`
  const handle = openSync(temporary, 'w', 0o600)
  try {
    try {
      // Not the bare write, which stops halfway on a full disk and says nothing.
      writeFileSync(handle, text)
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
    renameSync(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}
