/*
 * Checks the reading of log tails and their merging with the helper's export, on real files in a
 * fresh temporary folder per test. The tests write helper logs but never a netcore log, so netcore
 * serves as the source that the disk lacks.
 */
import { mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { mergeHelperLogs, readLogTails } from './log-tails'

const { signal } = new AbortController()
let folder: string
let paths: { helper: string; netcore: string }

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vostrala-logs-'))
  paths = { helper: path.join(folder, 'helper.log'), netcore: path.join(folder, 'netcore.log') }
})
afterEach(() => rm(folder, { recursive: true }))

/**
 * Each line is 100 bytes long, 99 of padded text and the newline, so line counts convert directly
 * to bytes.
 */
const lines = (count: number, text: string) => `${text.padEnd(99)}\n`.repeat(count)

test('reads the newest lines, from older files too, as far as the budget goes', async () => {
  // These 1,000 lines take 100,000 bytes of the 262,144. The next file holds 200,000, more than
  // what is left, so the third is never tried and `files` ends up with two entries.
  await writeFile(paths.helper, lines(1000, 'new'))
  await writeFile(`${paths.helper}.1`, lines(2000, 'old'))
  await writeFile(`${paths.helper}.2`, lines(1, 'oldest'))
  const { logs, warnings, files } = await readLogTails(paths, ['helper'], signal)
  expect(logs.map(({ text, truncated }) => [text.length, truncated])).toEqual([
    [100_000, false],
    // The first file leaves 162,144 bytes of the budget. They begin in the middle of a line, which is dropped.
    [162_100, true],
  ])
  // 1,621 whole lines make 162,100 bytes; the other 44 belong to the cut line.
  expect(logs[1]!.text).toBe(lines(1621, 'old'))
  expect(warnings).toEqual(['helper:log_limit_reached'])
  expect(files).toHaveLength(2)
})

// On Windows only some users may create symbolic links.
test.skipIf(process.platform === 'win32')('passes over a link to what comes after it', async () => {
  await writeFile(`${paths.helper}.1`, 'old\n')
  // The link is refused although it points to a regular file. That file is still read under its
  // own name, so its text appears once.
  await symlink(`${paths.helper}.1`, paths.helper)
  const { logs, warnings } = await readLogTails(paths, ['helper', 'netcore'], signal)
  expect(logs).toEqual([{ source: 'helper', file: 'helper.log.1', text: 'old\n', truncated: false }])
  expect(warnings).toEqual(['helper:unsafe_file', 'netcore:logs_unavailable'])
  // The signal is checked before a file is opened, so one that has already aborted rejects at
  // once.
  await expect(readLogTails(paths, ['helper'], AbortSignal.abort())).rejects.toThrow()
})

const log = (source: string, text: string) => ({ source, text })

// The columns are the case, the helper's answer and the expected fields. toMatchObject ignores
// additional fields such as `log_files`, but arrays must agree in length and order. That pins the
// order of the logs: those kept from the helper come before those from the disk.
test.each([
  [
    'gives both logs',
    async () => ({ logs: [log('helper', 'H'), log('netcore', 'N')] }),
    { logs: [log('helper', 'H'), log('netcore', 'N')] },
  ],
  [
    'has lost one',
    async () => ({ logs: [log('helper', 'H'), log('netcore', 'N')], warnings: ['helper:flush_failed'] }),
    {
      logs: [log('netcore', 'N'), log('helper', 'on disk')],
      log_collection: { helper: true, file_fallback: ['helper'] },
      warnings: ['helper:flush_failed'],
    },
  ],
  [
    'has lost one that the disk does not have either',
    async () => ({ logs: [log('helper', 'H'), log('netcore', 'N')], warnings: ['netcore:flush_failed'] }),
    {
      logs: [log('helper', 'H'), log('netcore', 'N')],
      warnings: ['netcore:flush_failed', 'netcore:logs_unavailable'],
    },
  ],
  [
    'does not answer',
    () => Promise.reject(new Error('组网服务未运行')),
    {
      connection_error: '组网服务未运行',
      logs: [log('helper', 'on disk')],
      log_collection: { helper: false, file_fallback: ['helper', 'netcore'] },
      warnings: ['helper:collection_failed', 'netcore:logs_unavailable'],
    },
  ],
])('the disk fills in for a helper that %s', async (_case, ask, expected) => {
  // Only the helper log exists on disk, so a fallback for netcore finds nothing and adds
  // `netcore:logs_unavailable`.
  await writeFile(paths.helper, 'on disk')
  await expect(mergeHelperLogs(ask, paths, signal)).resolves.toMatchObject(expected)
})
