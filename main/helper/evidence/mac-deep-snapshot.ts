/*
 * Gathers a detailed picture of the daemon under one time budget. The caller's read-only snapshot,
 * the unified log query and the bundle checks run side by side; the process lookup must wait,
 * since its id comes from that snapshot. The parts keep their own statuses, from which
 * macDeepSnapshot derives the overall one. A single combined signal reaches all the steps, whether
 * the caller aborts or time runs out.
 */
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import type { ProcessRunner } from '../../system/process-runner'
import { classifyAppLocation } from './app-location'
import { statEvidence, type Evidence } from './file-evidence'
import type { DaemonIdentity, LaunchdRecord } from './launchd'
import { codesignEvidence, daemonProcess, launchDaemonPlistEvidence } from './mac-bundle'
import { toolEvidence } from './mac-tool'
import { launchdUnifiedLog } from './unified-log'

/**
 * In milliseconds, shared by all the steps; the process lookup gets what the parallel ones leave.
 */
const DEEP_BUDGET = 6500
const DEEP_LOG_SECONDS = 600

/** Each deep snapshot names what it doesn't contain. Otherwise readers could take a missing fact for a good sign. */
const NOT_COLLECTED = [
  'raw_launchctl_output',
  'argv',
  'environment',
  'absolute_paths',
  'system_policy_changes',
  'unified_log_text',
  'unified_log_before_recent_window',
  'historical_crash_reports',
]
const LIMITATIONS = [
  'enabled_is_registration_not_ipc_health',
  'signature_validity_is_not_launch_approval',
  'missing_fields_are_not_normal_state',
  'pre_unregister_samples_rate_limited_30s_max16',
  'smd_submitted_path_is_not_plist_path',
  'unified_log_recent_window_only',
]

/**
 * Without `launchd`, or without a process id in it, the deep snapshot looks up no process.
 */
export interface MacReadonlySnapshot {
  status: 'present' | 'partial' | 'cancelled' | 'unsupported'
  launchd?: LaunchdRecord
  [field: string]: unknown
}

interface App {
  resourceDir: string
  identity: DaemonIdentity
  run: ProcessRunner
}

/**
 * realpath follows links while path.resolve works on the text alone, so the two differ if a link
 * lies anywhere along the path. Only the outcome is reported, not the path.
 */
async function canonicalPathEvidence(folder: string, signal: AbortSignal): Promise<Evidence> {
  try {
    return {
      status: 'present',
      canonical_path_matches: (await realpath(folder)) === path.resolve(folder),
    }
  } catch (error) {
    return { ...toolEvidence(error as Error, signal) }
  }
}

async function bundleEvidence({ resourceDir, identity, run }: App, signal: AbortSignal) {
  // The layout is derived upwards: from X.app/Contents/Resources come X.app/Contents and then
  // X.app. Whether the names really fit is reported as `app_layout_valid`.
  const contents = path.dirname(path.resolve(resourceDir))
  const app = path.dirname(contents)
  const helper = path.resolve(resourceDir, 'vostrala-helper')
  const [canonical, executable, plist, appSignature, helperSignature] = await Promise.all([
    canonicalPathEvidence(resourceDir, signal),
    statEvidence(helper, signal),
    launchDaemonPlistEvidence(resourceDir, identity, signal, run),
    codesignEvidence(app, signal, run),
    codesignEvidence(helper, signal, run),
  ])
  // Each signature contributes its verification and its identity, which makes seven parts with the
  // first three. `isWhole` needs all seven to be `present`; layout and location don't count.
  const parts = [canonical, executable, plist, ...[appSignature, helperSignature].flatMap(Object.values)]
  return {
    isWhole: parts.every(({ status }: Evidence) => status === 'present'),
    bundle: {
      location: classifyAppLocation(app),
      app_layout_valid: app.endsWith('.app') && path.basename(contents) === 'Contents',
      ...canonical,
      executable,
      plist,
      app_signature: appSignature,
      helper_signature: helperSignature,
    },
  }
}

/** Collects launchd's view of the daemon and the state of the app's own files. Ends after a few seconds. */
export async function macDeepSnapshot(
  app: App,
  readonlySnapshot: (signal: AbortSignal) => Promise<MacReadonlySnapshot>,
  signal: AbortSignal,
) {
  const { resourceDir, identity, run } = app
  // Kept apart from the caller's signal so that the result can tell an exhausted budget from a
  // cancellation.
  const budget = AbortSignal.timeout(DEEP_BUDGET)
  const either = AbortSignal.any([signal, budget])
  const [snapshot, log, { bundle, isWhole }] = await Promise.all([
    readonlySnapshot(either),
    launchdUnifiedLog(resourceDir, identity, DEEP_LOG_SECONDS, either, run),
    bundleEvidence(app, either),
  ])
  const pid = snapshot.launchd?.pid
  const process = await daemonProcess(pid, resourceDir, either, run)
  // A daemon without a process id may simply not be running, so that alone doesn't make the result
  // partial. If there is an id, the lookup must succeed. The status of the unified log isn't
  // considered.
  const isComplete = snapshot.status === 'present' && isWhole && (!pid || process.status === 'present')
  // The spread comes first so that the fields below, above all `status`, replace the snapshot's
  // own. If the caller aborted, `cancelled` wins and the budget isn't reported as exhausted.
  return {
    ...snapshot,
    status: signal.aborted ? 'cancelled' : isComplete ? 'present' : 'partial',
    captured_at: new Date().toISOString(),
    budget_ms: DEEP_BUDGET,
    budget_exhausted: budget.aborted && !signal.aborted,
    process,
    launchd_log: log,
    bundle,
    not_collected: NOT_COLLECTED,
    limitations: LIMITATIONS,
  }
}
