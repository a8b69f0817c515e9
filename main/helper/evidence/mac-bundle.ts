/*
 * Inspects the app's signatures, the daemon's property list and its running process with macOS
 * tools, and reports mostly comparisons instead of raw output. The collectors go through
 * runMacTool, keep its evidence if the tool fails, and otherwise accept only output of the
 * expected form. They don't depend on one another, but daemonProcess needs the process id that
 * launchd reported.
 */
import path from 'node:path'
import { isRecord } from '../../ipc/read'
import type { ProcessRunner } from '../../system/process-runner'
import { BUNDLE_PROGRAM, daemonPlist, type DaemonIdentity } from './launchd'
import { runMacTool, type ToolEvidence } from './mac-tool'

/**
 * The first match wins, so the order is a ranking: output that mentions both a missing resource
 * and an invalid signature gives `resource_invalid`.
 */
const FAULTS: [string, RegExp][] = [
  ['unsigned', /code object is not signed at all/],
  ['resource_invalid', /a sealed resource is missing or invalid|resource envelope is obsolete/],
  ['signature_invalid', /invalid signature|code or signature (have been )?modified/],
]

function readVerification(evidence: ToolEvidence, stderr: string) {
  // The tool's success is the verdict; its messages are searched only after a failure.
  if (evidence.status === 'present') return { ...evidence, result: 'valid' }
  // A cancelled check says nothing about the signature, so no reason is derived from partial
  // output.
  if (evidence.status === 'cancelled') return evidence
  const reason = FAULTS.find(([, pattern]) => pattern.test(stderr))?.[0]
  // match returns null if it finds nothing, which makes an empty set. Repeated codes collapse into
  // one.
  const codes = new Set(stderr.match(/CSSMERR_[A-Z0-9_]+/g))
  return {
    ...evidence,
    ...(reason && { reason }),
    ...(codes.size > 0 && { technical_codes: [...codes].slice(0, 4) }),
  }
}

/**
 * codesign prints its description to stderr, which is why stdout plays no part here.
 */
function readIdentity(evidence: ToolEvidence, stderr: string) {
  if (evidence.status !== 'present') return evidence
  const teamId = /^TeamIdentifier=([A-Z0-9]{1,16})$/m.exec(stderr)?.[1]
  const hash = /^CDHash=([0-9a-f]{40,64})$/m.exec(stderr)?.[1]
  const identifier = /^Identifier=([\w.-]{1,160})$/m.exec(stderr)?.[1]
  const isAdHoc = /^Signature=adhoc$/m.test(stderr)
  return {
    ...evidence,
    ...(teamId && { team_id: teamId }),
    ...(hash && { cdhash: hash }),
    ...(identifier && { identifier }),
    signature_kind: isAdHoc ? 'ad_hoc' : /^Signature size=\d+$/m.test(stderr) ? 'cms' : 'unknown',
  }
}

export async function codesignEvidence(file: string, signal: AbortSignal, run: ProcessRunner) {
  const codesign = (args: string[], timeout: number) =>
    runMacTool('/usr/bin/codesign', [...args, file], signal, run, timeout)
  // The two calls are separate because a signature that fails verification can often still be
  // displayed. Side by side, they take no longer than the slower one.
  const [check, display] = await Promise.all([
    codesign(['--verify', '--strict'], 3000),
    codesign(['--display', '--verbose=4'], 1500),
  ])
  return {
    verification: readVerification(check.evidence, check.stderr),
    identity: readIdentity(display.evidence, display.stderr),
  }
}

/** Compares the daemon's property list inside the app with its expected content. */
export async function launchDaemonPlistEvidence(
  resourceDir: string,
  identity: DaemonIdentity,
  signal: AbortSignal,
  run: ProcessRunner,
) {
  const file = daemonPlist(resourceDir, identity)
  // `-o -` sends the converted JSON to stdout; without it plutil would overwrite the property list
  // inside the app.
  const { evidence, stdout } = await runMacTool(
    '/usr/bin/plutil',
    ['-convert', 'json', '-o', '-', file],
    signal,
    run,
  )
  if (evidence.status !== 'present') return evidence
  let plist: unknown
  try {
    plist = JSON.parse(stdout)
  } catch {
    // null fails the next check, so broken JSON and JSON that isn't an object end in the same
    // status.
    plist = null
  }
  if (!isRecord(plist)) return { status: 'decode_failed' }
  // The two override fields tell whether the key exists, whatever its value. The last two need a
  // literal true: a KeepAlive dictionary of conditions gives false.
  return {
    status: 'present',
    label_matches: plist.Label === identity.label,
    bundle_program_matches: plist.BundleProgram === BUNDLE_PROGRAM,
    has_program_override: 'Program' in plist,
    has_arguments_override: 'ProgramArguments' in plist,
    run_at_load: plist.RunAtLoad === true,
    keep_alive: plist.KeepAlive === true,
  }
}

/**
 * Captures the id, the start time and the command, which may contain spaces. ps pads its columns
 * and the day, hence the repeated whitespace.
 */
const PROCESS_LINE =
  /^\s*(\d+)\s+([A-Z][a-z]{2}\s+[A-Z][a-z]{2}\s+\d{1,2}\s+\d\d:\d\d:\d\d\s+\d{4})\s+(\S.*?)\s*$/

/** Describes the process that launchd names for the daemon. Its id may be reused, so the program is checked, too. */
export async function daemonProcess(
  pid: number | undefined,
  resourceDir: string,
  signal: AbortSignal,
  run: ProcessRunner,
) {
  // Covers 0 as well as undefined, so ps isn't started without a usable id.
  if (!pid) return { status: 'not_collected', reason: 'no_launchd_pid' }
  const args = ['-p', String(pid), '-o', 'pid=,lstart=,comm=']
  const { evidence, stdout } = await runMacTool('/bin/ps', args, signal, run, 1000)
  if (evidence.status !== 'present') return evidence
  const [, id, startedAt, command] = PROCESS_LINE.exec(stdout) ?? []
  // If the line doesn't match, all the parts are undefined. An answer about another process is
  // refused, too.
  if (!startedAt || !command || Number(id) !== pid) return { status: 'decode_failed' }
  return {
    status: 'present',
    pid,
    started_at: startedAt.replace(/\s+/g, ' '),
    start_time_resolution: 'seconds',
    executable_matches_bundle: path.resolve(command) === path.resolve(resourceDir, 'vostrala-helper'),
  }
}
