import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { writeJsonAtomic } from './write-json'

test('the file is replaced whole and for this user alone, or not at all', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vostrala-files-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const file = path.join(folder, 'receipt.json')
  await writeFile(file, 'old', { mode: 0o644 })

  await writeJsonAtomic(file, { ok: true })
  expect([await readdir(folder), (await stat(file)).mode & 0o777]).toEqual([['receipt.json'], 0o600])
  await expect(writeJsonAtomic(file, { size: 1n })).rejects.toThrow()
  expect(await readFile(file, 'utf8')).toBe('{"ok":true}')
})
