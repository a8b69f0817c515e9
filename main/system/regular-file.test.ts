/*
 * Reads real files in a temporary folder and swaps them at the worst moment. `lstat` is wrapped so
 * that `meanwhile.act` runs after the check and before the opening, and a test sets it to the
 * replacement it wants to try.
 */
import { mkdtemp, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readRegularFile } from './regular-file'

/** Called after the file has been checked and before it is opened. Does what another program might do then. */
const meanwhile = vi.hoisted(() => ({ act: async () => {} }))
// Vitest moves this call above the imports, so `meanwhile` has to come from `vi.hoisted` to exist
// by then.
vi.mock(import('node:fs/promises'), async (original) => {
  const fs = await original()
  const lstat = async (...args: Parameters<typeof fs.lstat>) => {
    const stat = await fs.lstat(...args)
    await meanwhile.act()
    return stat
  }
  return { ...fs, lstat: lstat as typeof fs.lstat }
})

let folder: string
let file: string
let other: string

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vostrala-regular-'))
  file = path.join(folder, 'file')
  other = path.join(folder, 'other')
  await writeFile(file, 'ours')
  await writeFile(other, 'theirs')
  // Without this, the replacement made by one test would happen again in the next.
  meanwhile.act = async () => {}
})
afterEach(() => rm(folder, { recursive: true }))

test('reads a file up to its limit', async () => {
  // "ours" has 4 bytes: a limit of 4 still allows it, 3 doesn't.
  await expect(readRegularFile(file, 4)).resolves.toBe('ours')
  await expect(readRegularFile(file, 3)).rejects.toThrow('unsafe_file')
})

test('refuses what took the file’s place', async () => {
  // Both files exist at the same time, so their inode numbers differ, and the rename brings the
  // other number to this path.
  meanwhile.act = () => rename(other, file)
  await expect(readRegularFile(file, 100)).rejects.toThrow('file_changed')
})

// On Windows only some users may create symbolic links.
test.skipIf(process.platform === 'win32')('refuses a link, however late it comes', async () => {
  meanwhile.act = async () => {
    await rm(file, { force: true })
    await symlink(other, file)
  }
  await expect(readRegularFile(file, 100)).rejects.toThrow()
  meanwhile.act = async () => {}
  await expect(readRegularFile(file, 100)).rejects.toThrow('unsafe_file')
})
