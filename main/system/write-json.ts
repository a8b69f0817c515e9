import { randomUUID } from 'node:crypto'
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'

/** A reader sees the old file or the new one, whatever happens to this process in between. */
export async function writeJsonAtomic(file: string, value: unknown): Promise<void> {
  const temporary = `${file}.${randomUUID()}.tmp`
  const handle = await open(temporary, 'wx', 0o600)
  try {
    await handle.writeFile(JSON.stringify(value))
    await handle.sync()
  } finally {
    await handle.close()
  }
  await rename(temporary, file)
}

/** The same for text that must be on the disk before the next line runs. */
export function writeFileAtomicSync(file: string, text: string): void {
  // Such writes never overlap, so one name serves, and what a killed client left doesn't pile up. The file is made
  // anew: an old one would keep its mode, and a link would lead elsewhere.
  const temporary = `${file}.tmp`
  rmSync(temporary, { force: true })
  const handle = openSync(temporary, 'wx', 0o600)
  try {
    // Not the bare write, which stops halfway on a full disk and says nothing.
    writeFileSync(handle, text)
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
  renameSync(temporary, file)
}
