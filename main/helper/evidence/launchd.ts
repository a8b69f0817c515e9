/*
 * Asks launchctl about one system daemon and reduces its free-form text to a small record.
 * launchdPrint runs the tool, deals with failures first and then gathers the top-level keys into a
 * map. readRecord passes the values through narrow patterns or comparisons, so text of an
 * unexpected shape is dropped instead of being copied. DaemonIdentity supplies both the label to
 * ask for and the names that the answer is compared with.
 */
import { createHash } from 'node:crypto'
import path from 'node:path'
import type { ProcessRunner } from '../../system/process-runner'
import { classifyAppLocation } from './app-location'
import { runMacTool } from './mac-tool'

/** The daemon's names; each edition has its own. */
export interface DaemonIdentity {
  /** The app's bundle identifier. */
  appId: string
  label: string
  plistName: string
}

export const daemonIdentity = (appId: string): DaemonIdentity => ({
  appId,
  label: `${appId}.helper`,
  plistName: `${appId}.helper.plist`,
})

/** launchd's description of the daemon. Fields that launchd didn't print in the expected form are missing. */
export interface LaunchdRecord {
  /**
   * After a readable answer this is `present` for a known state and `partial` for any other state
   * or none.
   */
  status: string
  state?: string
  pid?: number
  runs?: number
  last_exit_code?: number
  penalty_box?: boolean
  [field: string]: unknown
}

/**
 * Relative to the app's root folder, which is the form that the property list's BundleProgram key
 * uses.
 */
export const BUNDLE_PROGRAM = 'Contents/Resources/vostrala-helper'

/** The path of the daemon's property list inside the app. */
export const daemonPlist = (resourceDir: string, { plistName }: DaemonIdentity): string =>
  path.resolve(resourceDir, '..', 'Library', 'LaunchDaemons', plistName)

/**
 * A state outside this list is left out of the record, and the record becomes `partial`.
 */
const STATES = ['running', 'waiting', 'spawn scheduled', 'exited', 'not running']

/**
 * Digits only: an empty text, `-1` or `12 x` gives undefined instead of NaN or a half-read number.
 */
const whole = (text: string) => (/^\d+$/.test(text) ? Number(text) : undefined)
/**
 * Takes the number before an optional colon: `78: EX_CONFIG` gives 78, while a text without a
 * leading number gives undefined.
 */
const leadingInteger = (text: string) => {
  const match = /^(-?\d+)(?::.*)?$/.exec(text)
  return match ? Number(match[1]) : undefined
}
/**
 * Makes a reader that returns the pattern's first group, or undefined if the text doesn't match.
 */
const first = (pattern: RegExp) => (text: string) => pattern.exec(text)?.[1]

function readProperties(text: string) {
  const properties = text
    .split('|')
    .map((item) => item.trim())
    .filter((item) => /^[a-z][a-z ]{0,39}$/i.test(item))
    .slice(0, 24)
  // If launchd prints properties without this one, the field is false; if it prints no properties,
  // the field is absent.
  return { properties, penalty_box: properties.includes('penalty box') }
}

/** Turns launchd's output into a record that contains neither the user's name nor any path. */
function readRecord(values: Map<string, string>, resourceDir: string, identity: DaemonIdentity) {
  // A key that launchd didn't print skips the reader. Otherwise the comparisons below would report
  // false for something unknown.
  const read = <T>(key: string, reader: (text: string) => T) => {
    const text = values.get(key)
    return text === undefined ? undefined : reader(text)
  }
  const helper = path.resolve(resourceDir, 'vostrala-helper')
  const plist = daemonPlist(resourceDir, identity)
  const state = values.get('state')
  const isKnown = state !== undefined && STATES.includes(state)
  const program = read('program', first(/^(\/.*)$/))
  // This value is either a path or a note. A path is compared with the expected property list;
  // `(submitted by smd.415)` yields `smd` without its number.
  const source = values.get('path')
  const record: LaunchdRecord = {
    status: isKnown ? 'present' : 'partial',
    state: isKnown ? state : undefined,
    pid: read('pid', whole),
    runs: read('runs', whole),
    last_exit_code: read('last exit code', leadingInteger),
    last_exit_code_name: read('last exit code', first(/:\s*(EX_[A-Z]{1,16})/)),
    last_spawn_error: read('last spawn error', leadingInteger),
    last_exit_reason: read('last exit reason', first(/^(OS_REASON_[A-Z_]{1,40})/)),
    last_terminating_signal: read('last terminating signal', first(/^(\d{1,3}|SIG[A-Z0-9]{1,16})\b/)),
    job_state: read('job state', first(/^([a-z ]{1,32})$/)),
    spawn_type: read('spawn type', first(/^([a-z_ ]{1,24}?) \(\d{1,3}\)$/)),
    ...read('properties', readProperties),
    submitted_by: source && first(/^\(?submitted by \(?([A-Za-z_][A-Za-z0-9_-]{0,31})(?:\.\d+)?\)$/)(source),
    program_matches_bundle: program && path.resolve(program) === helper,
    program_location: program && classifyAppLocation(program),
    plist_matches_bundle: source?.startsWith('/') ? path.resolve(source) === plist : undefined,
    program_identifier_matches_bundle_program: read(
      'program identifier',
      (text) => first(/^(\S{1,256})/)(text) === BUNDLE_PROGRAM,
    ),
    program_identifier_mode: read('program identifier', (text) =>
      whole(first(/\(mode: (\d{1,3})\)$/)(text) ?? ''),
    ),
    parent_bundle_matches: read('parent bundle identifier', (text) => text === identity.appId),
    parent_bundle_version: read('parent bundle version', first(/^([\w.+-]{1,32})$/)),
    btm_uuid_digest: read('BTM uuid', (text) =>
      /^[0-9a-f-]{36}$/i.test(text)
        ? createHash('sha256').update(text.toUpperCase()).digest('hex').slice(0, 12)
        : undefined,
    ),
  }
  // Removing the undefined fields makes them truly absent, also for Object.keys and for a spread
  // into another object.
  for (const key of Object.keys(record)) if (record[key] === undefined) delete record[key]
  return record
}

export async function launchdPrint(
  resourceDir: string,
  identity: DaemonIdentity,
  signal: AbortSignal,
  run: ProcessRunner,
): Promise<LaunchdRecord> {
  const job = `system/${identity.label}`
  const { evidence, stdout, stderr } = await runMacTool('/bin/launchctl', ['print', job], signal, run, 1000)
  if (evidence.status !== 'present') {
    // The message must also quote this label, so that a complaint about another service isn't
    // taken for a missing daemon. After an abort the tool's own status is kept.
    const isUnknown =
      /^Could not find service ".*" in domain for system$/m.test(stderr) &&
      stderr.includes(`"${identity.label}"`)
    return isUnknown && !signal.aborted ? { ...evidence, status: 'missing' } : { ...evidence }
  }
  // The first line must name the job that was asked for; otherwise nothing below it is read.
  if (!stdout.startsWith(`${job} = {`)) return { status: 'decode_failed' }
  const values = new Map<string, string>()
  // Exactly one tab may precede a key. Nested blocks are indented further, so a `state` inside
  // `environment = {` can't replace the daemon's own. If a key occurs twice, the later value wins.
  for (const [, key, value] of stdout.matchAll(/^\t([^\t=\r\n][^=\r\n\t]*?)[ \t]*=[ \t]*(.*)$/gm))
    values.set(key!.trim(), value!.trim())
  return readRecord(values, resourceDir, identity)
}
