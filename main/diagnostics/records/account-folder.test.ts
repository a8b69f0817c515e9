import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openAccountFolder } from './account-folder'

let root: string
let directory: string
const open = () => openAccountFolder(directory, 'unsafe')

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'vostrala-records-'))
  directory = path.join(root, 'account-cache', '7')
})
afterEach(() => rm(root, { recursive: true }))

test('is made by the first write, for this user alone', async () => {
  const folder = await open()
  await expect(folder.names()).resolves.toEqual([])
  await expect(folder.read('a.json', 10)).resolves.toBeNull()
  await folder.write('a.json', 'text')
  await expect(folder.read('a.json', 4)).resolves.toBe('text')
  await expect(folder.read('a.json', 3)).rejects.toThrow()
  if (process.platform !== 'win32') expect((await stat(directory)).mode & 0o777).toBe(0o700)
})

test('clears away what a killed client was writing', async () => {
  await (await open()).write('a.json', 'text')
  await writeFile(path.join(directory, `a.json.${randomUUID()}.tmp`), 'ha')
  await open()
  await expect(readdir(directory)).resolves.toEqual(['a.json'])
})

// On Windows only some users may create symbolic links.
test.skipIf(process.platform === 'win32')('reads and writes through no link', async () => {
  const elsewhere = path.join(root, 'elsewhere')
  await mkdir(elsewhere)
  await writeFile(path.join(elsewhere, 'a.json'), 'theirs')
  await mkdir(path.dirname(directory))
  const folder = await open()
  await symlink(elsewhere, directory)
  await expect(open()).rejects.toThrow('unsafe')
  await expect(folder.write('a.json', 'ours')).rejects.toThrow('unsafe')
  await rm(directory)

  await mkdir(directory)
  await symlink(path.join(elsewhere, 'a.json'), path.join(directory, 'a.json'))
  await expect(folder.read('a.json', 100)).rejects.toThrow()
  await expect(readFile(path.join(elsewhere, 'a.json'), 'utf8')).resolves.toBe('theirs')
})
