/*
 * Checks which block map is accepted for an installer of 150,000 bytes written to a temporary
 * folder. `mapOf` describes those bytes correctly unless told otherwise, and each case then spoils
 * one property of the held map.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { blake2b } from '@noble/hashes/blake2.js'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findMatchingNsisBlockMap } from './block-map'

/**
 * The 100,000-byte block is larger than the 65,536-byte read buffer, so hashing it takes more than
 * one read.
 */
const bytes = Buffer.from(Array.from({ length: 150_000 }, (_, index) => index % 251))
const digest = (block: Buffer) => Buffer.from(blake2b(block, { dkLen: 18 })).toString('base64')
const mapOf = (sizes: number[], change: object = {}) => {
  let at = 0
  // The start is evaluated before `at` moves on, so the blocks cover 0 to 100,000 and 100,000 to
  // 150,000.
  const checksums = sizes.map((size) => digest(bytes.subarray(at, (at += size))))
  return { version: '2', files: [{ name: 'file', offset: 0, sizes, checksums, ...change }] }
}
const good = mapOf([100_000, 50_000])

let folder: string
let installer: string
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'block-map-'))
  installer = path.join(folder, 'installer.exe')
  await writeFile(installer, bytes)
})
afterAll(() => rm(folder, { recursive: true }))

test.each([
  ['one byte short', mapOf([100_000, 49_999])],
  ['a changed block', mapOf([100_000, 50_000], { checksums: [good.files[0]!.checksums[0], digest(bytes)] })],
  ['two files', { ...good, files: [...good.files, ...good.files] }],
  ['another format', { ...good, version: '3' }],
  ['nothing held', null],
])('%s: the other map is fetched', async (_case, held) => {
  expect(await findMatchingNsisBlockMap(installer, '2', held, async () => good)).toBe(good)
  // Here the fetched map is as bad as the held one, so no choice is left.
  await expect(findMatchingNsisBlockMap(installer, '2', held, async () => held)).rejects.toThrow(
    'does not match',
  )
})

test('the held map is used without asking; an empty installer never', async () => {
  const never = () => Promise.reject(new Error('asked'))
  expect(await findMatchingNsisBlockMap(installer, '2', good, never)).toBe(good)
  const empty = path.join(folder, 'empty.exe')
  await writeFile(empty, '')
  // The size is checked before either map, so even a good held map does not help.
  await expect(findMatchingNsisBlockMap(empty, '2', good, never)).rejects.toThrow(
    'not a regular nonempty file',
  )
})
