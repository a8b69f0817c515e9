/*
 * Runs `hashArtifact` on real files in a temporary folder. Besides a full read, the cases cover
 * ends at opening, at the check of the file and on cancellation.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hashArtifact } from './artifacts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vostrala-artifacts-'))
  // With chunks of 262144 bytes, this takes two full reads and a rest of 175712, so the hash must
  // span several chunks.
  await writeFile(path.join(folder, 'core'), Buffer.alloc(700_000, 7))
  await writeFile(path.join(folder, 'huge'), '')
  // One byte over the limit of 536870912; `truncate` sets the size without writing that much data.
  await truncate(path.join(folder, 'huge'), 536_870_913)
})
afterAll(() => rm(folder, { recursive: true }))

const sha256 = createHash('sha256').update(Buffer.alloc(700_000, 7)).digest('hex')

test.each([
  ['core', { status: 'present', read_status: 'present', size: 700_000, sha256 }],
  ['huge', { status: 'unavailable', read_status: 'too_large', phase: 'stat' }],
  ['.', { status: 'unavailable', read_status: 'not_regular_file', phase: 'stat' }],
  ['gone', { status: 'unavailable', read_status: 'missing', phase: 'open', error_code: 'ENOENT' }],
])('the record of %s', async (name, expected) => {
  const record = await hashArtifact(path.join(folder, name), 'x', new AbortController().signal)
  expect(record).toMatchObject({ name: 'x', ...expected })
})

test('a report that ended reads no further', async () => {
  // The file itself can be read, so only the aborted signal leads to this result.
  const record = await hashArtifact(path.join(folder, 'core'), 'x', AbortSignal.abort())
  expect(record).toMatchObject({ status: 'unavailable', read_status: 'cancelled' })
})
