/*
 * The collector of native evidence runs here on real log files in a temporary folder, to show
 * which records survive when a repair has written more than the limit.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createRepairEvidence, type EvidenceSources } from './repair-evidence'

const OPERATION = '0123456789abcdef0123456789abcdef'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vostrala-evidence-'))
})
afterEach(() => rm(folder, { recursive: true }))

test('of a long repair the newest records are kept, and how it ended', async () => {
  const install = path.join(folder, 'install.log')
  const state = path.join(folder, 'install-state.json')
  const record = (attempt: number) => JSON.stringify({ operation_id: OPERATION, source: 'repair', attempt })
  const retries = (first: number, count: number) =>
    Array.from({ length: count }, (_, index) => `10:00 service_retry ${record(first + index)}\n`).join('')
  // The rotated file holds attempts 0 to 39, the current one 40 to 79, and the state file 80.
  await writeFile(`${install}.1`, retries(0, 40))
  await writeFile(install, retries(40, 40))
  await writeFile(state, record(80))

  const logPaths = { helper: '', netcore: '', install, install_state: state }
  const sources = { platform: 'win32', helper: { logPaths } } as unknown as EvidenceSources
  const { records, truncated } = await createRepairEvidence(sources).nativeEvidence(OPERATION)
  const attempts = (records as { attempt: number }[]).map(({ attempt }) => attempt)
  // Of these 81 records the last 64 remain, 17 to 80. Ending with 80 proves that the state file's
  // record, which tells the outcome, comes last.
  expect(attempts).toEqual(Array.from({ length: 64 }, (_, index) => 17 + index))
  expect(truncated).toBe(true)
})
