/*
 * Exercises the macOS evidence through the object that createMacEvidence returns, with a fake
 * runner in place of the system's tools. The outer `look` gives the same result to every call,
 * which is enough for launchd's record and its failures. The deep test instead answers by tool
 * name and uses a real temporary folder, because file facts are read from the disk. The sampling
 * test replaces the clock, so minutes pass at once.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { RunResult } from '../../system/process-runner'
import { daemonIdentity } from './launchd'
import { createMacEvidence } from './mac-evidence'

/**
 * The inner `state = running` is indented by two tabs and must not replace `spawn scheduled`.
 * `active count` is a key that the record doesn't take over.
 */
const known = `system/com.vostrala.client.helper = {
	active count = 0
	path = (submitted by smd.415)
	state = spawn scheduled

	program = /Applications/Vostrala.app/Contents/Resources/vostrala-helper
	program identifier = Contents/Resources/vostrala-helper (mode: 2)
	parent bundle identifier = com.vostrala.client
	environment = {
		state = running
	}
	runs = 1
	last exit code = 78: EX_CONFIG
	spawn type = daemon (3)
	properties = keepalive | runatload | penalty box
}
`
/**
 * What launchctl reports for a label it doesn't know. The table below changes one field at a time:
 * without stderr it is a plain failure, and without the error it is a success whose output can't
 * be read.
 */
const unknown: RunResult = {
  error: { message: '', code: 113 },
  stdout: '',
  stderr: 'Bad request.\nCould not find service "com.vostrala.client.helper" in domain for system\n',
}

/**
 * The default status 1 is what the snapshot shows as `enabled`. To go without the function a test
 * must pass null, since undefined would bring the default back.
 */
function look(result: RunResult, daemonStatus: (() => number) | null = () => 1) {
  return createMacEvidence({
    platform: 'darwin',
    resourceDir: () => '/Applications/Vostrala.app/Contents/Resources',
    identity: daemonIdentity('com.vostrala.client'),
    socket: '/nowhere/helper.sock',
    daemonStatus,
    run: async () => result,
  })
}

// Runs after a failed test too, so fake time can't leak into the next one.
afterEach(() => vi.useRealTimers())

test('reads what launchd knows, and only what names nobody', async () => {
  const evidence = look({ error: null, stdout: known, stderr: '' })
  const snapshot = await evidence.macReadonlySnapshot(new AbortController().signal)
  expect(snapshot).toMatchObject({
    status: 'present',
    smappservice: { state: 'enabled' },
    socket: { status: 'missing' },
  })
  // toEqual, unlike toMatchObject, also fails on additional defined fields, so a raw path that
  // slipped into the record would show up here.
  expect(snapshot.launchd).toEqual({
    status: 'present',
    state: 'spawn scheduled',
    runs: 1,
    last_exit_code: 78,
    last_exit_code_name: 'EX_CONFIG',
    spawn_type: 'daemon',
    properties: ['keepalive', 'runatload', 'penalty box'],
    penalty_box: true,
    submitted_by: 'smd',
    program_matches_bundle: true,
    program_location: 'applications',
    program_identifier_matches_bundle_program: true,
    program_identifier_mode: 2,
    parent_bundle_matches: true,
  })
})

// In the first case the snapshot is `present` although the daemon is missing: a definite answer
// counts as collected. The second has the same exit code 113 but lacks the message, so the code
// alone doesn't prove absence.
test.each([
  ['launchd does not know it', unknown, { status: 'present', launchd: { status: 'missing' } }],
  [
    'launchctl fails',
    { ...unknown, stderr: '' },
    { status: 'partial', launchd: { status: 'unavailable', error_code: 113 } },
  ],
  [
    'the answer is about something else',
    { ...unknown, error: null },
    { launchd: { status: 'decode_failed' } },
  ],
])('tells when %s', async (_case, result, expected) => {
  await expect(look(result).macReadonlySnapshot(new AbortController().signal)).resolves.toMatchObject(
    expected,
  )
})

test('samples the daemon before it is unregistered, but not with every attempt', async () => {
  vi.useFakeTimers()
  const evidence = look(unknown, null)
  await Promise.all([evidence.macPreUnregisterSample('first'), evidence.macPreUnregisterSample('joins')])
  vi.advanceTimersByTime(10_000)
  await evidence.macPreUnregisterSample('too soon')
  // Steps of 31 seconds exceed the 30-second spacing that the deep snapshot's limitations mention.
  // The sixteen samples fill the list, and `first` is no longer in it.
  for (let sample = 0; sample < 16; sample++) {
    vi.advanceTimersByTime(31_000)
    await evidence.macPreUnregisterSample(`sample ${sample}`)
  }
  const ids = evidence.preUnregisterSamples().map(({ operation_id }) => operation_id)
  expect(ids).toEqual(Array.from({ length: 16 }, (_, sample) => `sample ${sample}`))
  // One millisecond more than thirty minutes after the newest sample, so the older ones must have
  // expired as well.
  vi.advanceTimersByTime(30 * 60_000 + 1)
  expect(evidence.preUnregisterSamples()).toEqual([])
})

test.skipIf(process.platform === 'win32')('a deep look finds what is wrong with the app itself', async () => {
  // The system's temporary folder may itself lie behind a link, as on macOS. Without realpath,
  // `canonical_path_matches` would then be false.
  const contents = await realpath(await mkdtemp(path.join(tmpdir(), 'vostrala-app-')))
  const resources = path.join(contents, 'Resources')
  const helper = path.join(resources, 'vostrala-helper')
  await mkdir(resources)
  await writeFile(helper, '')
  const printed = (stdout: string, stderr = ''): RunResult => ({ error: null, stdout, stderr })
  // There is no `Signature=adhoc` line, so the size line decides and the kind is `cms`.
  const signature = 'Identifier=com.vostrala.client\nSignature size=9000\nTeamIdentifier=ABCDE12345\n'
  // BundleProgram differs from the expected path and RunAtLoad is absent, which gives false for
  // `bundle_program_matches` and `run_at_load`.
  const plist = { Label: 'com.vostrala.client.helper', BundleProgram: 'elsewhere', KeepAlive: true }
  // The runner reads `pid` and `check` at each call, so assigning them between looks changes the
  // tools' answers.
  let pid = 42
  let check = printed('')
  const evidence = createMacEvidence({
    platform: 'darwin',
    resourceDir: () => resources,
    identity: daemonIdentity('com.vostrala.client'),
    socket: '/nowhere/helper.sock',
    daemonStatus: () => 1,
    async run(file, args) {
      if (file.endsWith('launchctl'))
        return printed(`system/com.vostrala.client.helper = {\n\tstate = running\n\tpid = 42\n}`)
      // launchctl keeps naming process 42 while ps answers with the current `pid`. The padded `May
      // 1` comes out as `May 1`.
      if (file.endsWith('ps')) return printed(`   ${pid} Fri May  1 10:00:00 2026     ${helper}\n`)
      if (file.endsWith('plutil')) return printed(JSON.stringify(plist))
      if (file.endsWith('codesign')) return args[0] === '--verify' ? check : printed('', signature)
      // Any other tool succeeds with empty output, which leads to the log's `matched: 0`.
      return printed('')
    },
  })
  // Hides the outer `look` within this test.
  const look = () => evidence.macDeepSnapshot(new AbortController().signal)
  // The status is `present` despite the wrong layout and program: it says that the facts could be
  // collected, not that they are good.
  expect(await look()).toMatchObject({
    status: 'present',
    process: { started_at: 'Fri May 1 10:00:00 2026', executable_matches_bundle: true },
    launchd_log: { matched: 0 },
    bundle: {
      app_layout_valid: false,
      canonical_path_matches: true,
      plist: { label_matches: true, bundle_program_matches: false, keep_alive: true, run_at_load: false },
      app_signature: {
        verification: { result: 'valid' },
        identity: { team_id: 'ABCDE12345', signature_kind: 'cms' },
      },
    },
    boundaries: [],
  })
  // ps now describes a process other than the one launchd named. It is rejected, and the whole
  // look becomes partial.
  pid = 43
  expect(await look()).toMatchObject({ status: 'partial', process: { status: 'decode_failed' } })
  pid = 42
  const stderr = 'x: a sealed resource is missing or invalid (CSSMERR_TP_NOT_TRUSTED)'
  // Only `--verify` fails; `--display` still succeeds. The message matches the sealed-resource
  // pattern, and the code in brackets is picked out separately.
  check = { error: { message: '', code: 1 }, stdout: '', stderr }
  const reason = { reason: 'resource_invalid', technical_codes: ['CSSMERR_TP_NOT_TRUSTED'] }
  expect(await look()).toMatchObject({
    status: 'partial',
    bundle: { helper_signature: { verification: reason } },
  })
  await rm(contents, { recursive: true })
})
