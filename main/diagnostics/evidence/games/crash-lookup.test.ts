/*
 * Tests how a game's end is matched with the system's crash records. The Windows cases pass
 * handmade event XML through a fake `run`, and the Mac case writes report files into a temporary
 * home folder. `search` is the common question, which a case changes through `more`. The answer is
 * a record, null if nothing matches, or a rejection if the records can't be read.
 */
import { mkdir, mkdtemp, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { RunError } from '../../../system/process-runner'
import { lookupGameCrash } from './crash-lookup'

const crashedAt = Date.parse('2026-03-05T20:15:30.500Z')
const startedAt = Date.parse('2026-03-05T19:00:00.123Z')
/**
 * Windows file times count steps of 100 ns since 1601, so the offset to 1970 is added before
 * multiplying by 10,000 steps per millisecond. The result is near 1.3e17, beyond what a number
 * holds exactly, hence BigInt.
 */
const fileTime = (ms: number) => `0x${((BigInt(ms) + 11_644_473_600_000n) * 10_000n).toString(16)}`
const reportId = '5d0f4b16-6a08-43cd-b7b4-0a6f9f6fd7a1'

/**
 * The time gets seven decimals, as in `30.5001234Z`. The record id is too large for a number to
 * hold exactly, so it only comes back unchanged if it is kept as text.
 */
const event = (id: number, at: number, data: string) =>
  `<Event xmlns='http://schemas.microsoft.com/win/2004/08/events/event'><System><Provider Name='Application Error'/>` +
  `<EventID Qualifiers='0'>${id}</EventID><TimeCreated SystemTime='${new Date(at).toISOString().replace('Z', '1234Z')}'/>` +
  `<EventRecordID>98765432109876543210</EventRecordID></System><EventData>${data}</EventData></Event>`
const named = (values: Record<string, string>) =>
  Object.entries(values)
    .map(([name, value]) => `<Data Name='${name}'>${value}</Data>`)
    .join('')
/**
 * Values without names, which can only be told apart by their position.
 */
const listed = (...values: string[]) => values.map((value) => `<Data>${value}</Data>`).join('')

/**
 * By default the birth is 1 ms after `startedAt` and must still match, while the case with 3 ms
 * before it must not. The name's case differs from the one in `search` too.
 */
const crash = (pid: string, birth = fileTime(startedAt + 1)) =>
  event(
    1000,
    crashedAt,
    named({
      AppName: 'Blocks.EXE',
      AppVersion: '1.20.4.0',
      ModuleName: 'nvoglv64.dll',
      ModuleVersion: '31.0.15.5222',
      ExceptionCode: 'c0000005',
      FaultingOffset: '0000000000a1b2c3',
      ProcessId: pid,
      ProcessCreationTime: birth,
      AppPath: 'D:\\我的游戏 &amp; 存档\\Blocks.exe',
      IntegratorReportId: reportId,
    }),
  )
/**
 * The same report id as in the crash, but in braces and capitals. The two events must be joined
 * all the same.
 */
const errorReport = event(
  1001,
  crashedAt + 4000,
  named({
    Bucket: '1162538312345678901',
    BucketType: '4',
    EventName: 'APPCRASH',
    P1: 'blocks.exe',
    ReportId: `{${reportId.toUpperCase()}}`,
  }),
)

/**
 * The pid is 6700 in decimal. The events write it in hexadecimal, with `0x` or without.
 */
const search = { name: 'blocks.exe', pid: 0x1a2c, from: startedAt, to: crashedAt + 5000 }
const found = {
  source: 'windows_application_event',
  event_id: 1000,
  kind: 'crash',
  event_at: '2026-03-05T20:15:30.500Z',
  event_record_id: '98765432109876543210',
  application_version: '1.20.4.0',
  module: 'nvoglv64.dll',
  module_version: '31.0.15.5222',
  code: 'c0000005',
  exception_offset: '0000000000a1b2c3',
  report_id: reportId,
}
const wer = {
  event_id: 1001,
  event_at: '2026-03-05T20:15:34.500Z',
  event_record_id: '98765432109876543210',
  event_name: 'APPCRASH',
  fault_bucket: '1162538312345678901',
  report_type: '4',
}

function ask(stdout: string, more: object = {}, error: RunError | null = null) {
  const calls: string[][] = []
  const run = async (_file: string, args: string[]) => {
    calls.push(args)
    return { error, stdout, stderr: '' }
  }
  const machine = { platform: 'win32', env: {}, run } as const
  return { calls, answer: lookupGameCrash({ ...search, ...more }, machine) }
}

// The error report stands before its crash because the log is queried newest first, and the report
// was written 4 seconds later.
test.each([
  [
    'a crash with its error report',
    errorReport + crash('0x1a2c'),
    { processStartedAt: startedAt },
    { ...found, wer },
  ],
  ['the same program under another pid', crash('0x1a2d'), {}, null],
  [
    'an earlier process under the same pid',
    crash('0x1a2c', fileTime(startedAt - 3)),
    { processStartedAt: startedAt },
    null,
  ],
  ['a crash before the game began', crash('0x1a2c'), { from: crashedAt + 1 }, null],
  [
    'an older Windows, which names no values',
    event(
      1000,
      crashedAt,
      listed('blocks.exe', '1.2', '5f', 'a.dll', '', '60', 'c0000005', '0a', '1a2c', '1dc0', 'D:\\b'),
    ),
    {},
    { event_id: 1000, application_version: '1.2', module: 'a.dll', code: 'c0000005', exception_offset: '0a' },
  ],
  [
    'a hang',
    event(1002, crashedAt, listed('Blocks.exe', '1.2', '1a2c')),
    {},
    { event_id: 1002, kind: 'hang' },
  ],
  ['an empty log', '', {}, null],
])('in Windows’ log: %s', async (_case, xml, more, expected) => {
  const answer = await ask(xml, more).answer
  if (expected) expect(answer).toMatchObject(expected)
  else expect(answer).toBeNull()
})

test('the log is searched as far back as the game ran, a day at most; unread it proves nothing', async () => {
  const { calls, answer } = ask('', { from: 0 })
  await answer
  // The third argument holds the query. Starting from 0 would ask for decades, so the window is
  // cut to one day.
  expect(calls[0]![2]).toContain('timediff(@SystemTime) <= 86400000')
  await expect(ask('', {}, { message: '', code: 5 }).answer).rejects.toMatchObject({ code: 5 })
})

test('on a Mac the report’s file tells, by name and time', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'vsl-crash-'))
  onTestFinished(() => rm(home, { recursive: true }))
  // A Mac lookup must not start a program, so the test fails if `run` is called.
  const machine = { platform: 'darwin', env: {}, run: () => expect.fail() } as const
  const lookup = (name: string) => lookupGameCrash({ ...search, name }, machine, home)
  // The folder doesn't exist yet. That must reject, since null would claim that there was no
  // crash.
  await expect(lookup('Blocks')).rejects.toMatchObject({ code: 'ENOENT' })

  const folder = path.join(home, 'Library/Logs/DiagnosticReports')
  await mkdir(folder, { recursive: true })
  // Seconds between the end of the search and the file's time. The old report is about 116 days
  // early, `BlocksTwo` only shares the beginning of the name, and `.txt` is no report. The one
  // that is 30 seconds late still counts, as a minute is allowed.
  const files = {
    'Blocks-old.ips': -1e7,
    'BlocksTwo_1.ips': 0,
    'Blocks_2026.txt': 0,
    'Blocks_2026.ips': 30,
    'Isles-1.hang': 0,
  }
  for (const [file, late] of Object.entries(files)) {
    await writeFile(path.join(folder, file), '')
    // `utimes` takes seconds, while `search.to` is in milliseconds.
    await utimes(path.join(folder, file), search.to / 1000 + late, search.to / 1000 + late)
  }
  expect(await lookup('Blocks')).toEqual({ kind: 'crash', file: 'Blocks_2026.ips' })
  expect(await lookup('Isles')).toEqual({ kind: 'hang', file: 'Isles-1.hang' })
  expect(await lookup('Convoy')).toBeNull()
})
