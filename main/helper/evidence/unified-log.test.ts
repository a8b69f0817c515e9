import { expect, test } from 'vitest'
import type { RunResult } from '../../system/process-runner'
import { daemonIdentity } from './launchd'
import { launchdUnifiedLog } from './unified-log'

const RESOURCES = '/Applications/Vostrala.app/Contents/Resources'

const message = (eventMessage: string, more: object = {}) => ({
  eventMessage,
  processImagePath: '/sbin/launchd',
  messageType: 'Error',
  timestamp: '2026-05-01 16:51:08.645123+0800',
  ...more,
})

function query(lines: (object | string)[], result: Partial<RunResult> = {}) {
  const stdout = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line))).join('\n')
  const run = async () => ({ error: null, stdout, stderr: '', ...result })
  const { signal } = new AbortController()
  return launchdUnifiedLog(RESOURCES, daemonIdentity('com.vostrala.client'), 20.2, signal, run)
}

test('folds what repeats, and counts it all', async () => {
  const exits = Array.from({ length: 40 }, () => message('service exited'))
  const log = await query(['Timestamp', ...exits, message('Bootstrap', { timestamp: 'soon' }), '{"half'])
  expect(log).toMatchObject({
    status: 'present',
    window_seconds: 21,
    matched: 41,
    undecoded: 1,
    categories: [
      { category: 'exited', count: 40 },
      { category: 'submitted', count: 1 },
    ],
    truncated: false,
  })
  expect(log.entries).toEqual([
    { at: '2026-05-01T08:51:08.645Z', process: 'launchd', category: 'exited', level: 'error', repeat: 40 },
    { process: 'launchd', category: 'submitted', level: 'error' },
  ])
})

test.each([
  ['register: penalty box', { category: 'throttled' }],
  ['exited due to exit(78), ran for 5ms', { category: 'exited', exit_code: 78 }],
  ['spawn failed, error = 111: Xcode', { category: 'spawn_failed', error_number: 111 }],
  [
    `Missing executable detected. Executable: '${RESOURCES}/vostrala-helper' for /Users/me`,
    {
      category: 'missing_executable',
      executable: { location: 'applications', matches_current_bundle: true, exists: false },
    },
  ],
  [
    "Could not run /Volumes/x/vostrala-helper. Executable: '/Applications/y'",
    { executable: { location: 'applications', matches_current_bundle: false } },
  ],
  [
    'Could not spawn /private/var/folders/x/AppTranslocation/y/vostrala-helper',
    { executable: { location: 'translocated', matches_current_bundle: false } },
  ],
])('reads “%s” without repeating it', async (text, expected) => {
  const { entries } = await query([message(text)])
  expect(entries).toMatchObject([expected])
  expect(JSON.stringify(entries)).not.toContain('/')
})

test('tells a refusal from a failure', async () => {
  const error = { message: '', code: 64 }
  const stderr = 'log: Could not open log store: Operation not permitted'
  await expect(query([], { error, stderr })).resolves.toMatchObject({ status: 'permission_denied' })
  await expect(query([], { error })).resolves.toMatchObject({ status: 'unavailable', error_code: 64 })
})
