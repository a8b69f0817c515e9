/*
 * Raw evidence about the helper is reduced here to harmless fields, and a repair is judged by
 * comparing the helper's availability before and after it. Each snapshot is classified from two
 * sources, the helper's own answer to a probe and the service state that the system reports, and
 * the two statuses then go with the repair's outcome through an ordered list of rules. Everything
 * is computed from the arguments, without shared state, so the same stored snapshots give the same
 * verdict again.
 */
import type { RepairResult } from '../../../bridge'
import { mainEdition, secondEdition } from '../../helper/windows/editions'
import { isRecord, isText } from '../../ipc/read'
import { readErrorCode } from '../../system/error-code'
import type { Fields } from '../shapes'

/** The helper's service as the system shows it, and the answer of the helper itself. */
export interface ServiceSnapshot extends Fields {
  helper_probe: unknown
  /**
   * The classification below doesn't read this. It takes only the probe's answer and the system's
   * view into account.
   */
  helper_connection: { connected: boolean; build: string | null }
}

interface HelperAvailability {
  status: 'available' | 'unavailable' | 'unknown'
  reason: string
}

export interface RepairAssessment {
  schema_version: 1
  scope: 'helper_service_availability'
  category:
    | 'not_completed'
    | 'inconclusive'
    | 'regressed_observed'
    | 'unavailable_after'
    | 'already_available'
    | 'recovered_observed'
  reason: string
  before: HelperAvailability
  after: HelperAvailability
  /** Two constants: nobody can tell whether the helper has recovered by the repair, and the network isn't tested. */
  causality: 'not_established'
  network_functionality: 'not_assessed'
}

/**
 * The optional fields are left out when they don't apply, so `cancelled` and `timed_out` are
 * either true or absent, never false.
 */
export interface RepairResultSummary {
  ok: boolean
  cancelled?: true
  timed_out?: true
  stage?: string
  error_code?: number | string
  exit_code?: number
}

/**
 * The outermost value has depth 0, so ten nested levels are kept, and even a plain value at depth
 * 10 is dropped.
 */
const MAX_DEPTH = 9
const MAX_MEMBERS = 64

/**
 * The names are compared exactly, with their case, and at every level. A key that isn't listed
 * takes everything beneath it along, so a new field of the evidence disappears silently until its
 * name is added here.
 */
const EVIDENCE_KEYS = new Set(
  `status source reason observed_at captured_at last_write_at atomic name state state_code pid exit_code
  service_exit_code error_code start_mode service_type delayed_auto_start installed_path_matches
  installation_owner_verified executable_exists config_error_code config_queries registry executable_evidence
  primary_query config_query values metadata type size_bytes value matches_expected_command is_local_system drive_type
  stage phase at elapsed_ms ok operation_id services result scm config expected_image scope budget_ms helper_sha256
  helper_size version expected_version protocol_version missing_method_count missing_methods platform variant
  schema_version ImagePath ObjectName Start Type DelayedAutostart ServiceSidType FailureActions shutdown_context
  session_id system_uptime_ms session_shutting_down attempt retry_after_ms checkpoint wait_hint_ms permission_evidence
  process_elevated process_principal_category image_acl service_acl image_execute_access requested_access
  owner_category null_dacl ace_count truncated entries principal_category mask inherited collection_id client_pid
  system_uptime_seconds service_label smappservice launchd socket runs last_exit_code last_spawn_error
  last_terminating_signal program_matches_bundle plist_matches_bundle last_exit_code_name last_exit_reason job_state
  spawn_type properties penalty_box submitted_by program_location program_identifier_matches_bundle_program
  program_identifier_mode parent_bundle_matches parent_bundle_version btm_uuid_digest window_seconds query_elapsed_ms
  matched undecoded categories category count process level executable location matches_current_bundle exists repeat
  error_number kind uid gid mode size modified_at daemon_status native_error_chain error_domain native_error_code domain
  code`.split(/\s+/),
)

/** Keeps only data that names neither the user nor a place on the disk. Returns undefined if nothing is left. */
export function sanitizeServiceEvidence(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return undefined
  if (value === null || typeof value === 'boolean') return value
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  // Slashes, backslashes, `@`, line breaks and letters outside ASCII make a text fail, which
  // excludes paths and mail addresses. A text that fails or is longer than 128 characters is
  // dropped whole, not shortened.
  if (isText(value)) return /^[\w.:+ -]{0,128}$/.test(value) ? value : undefined
  // The cut comes before the items are checked, so a rejected item among the first 64 isn't
  // replaced by a later one.
  if (Array.isArray(value))
    return value
      .slice(0, MAX_MEMBERS)
      .map((item) => sanitizeServiceEvidence(item, depth + 1))
      .filter((item) => item !== undefined)
  if (!isRecord(value)) return undefined
  // Here the keys are filtered before the cut, so unknown keys don't use up any of the 64 places.
  // A record whose members are all dropped remains as `{}`.
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key]) => EVIDENCE_KEYS.has(key))
      .slice(0, MAX_MEMBERS)
      .map(([key, item]) => [key, sanitizeServiceEvidence(item, depth + 1)])
      .filter(([, item]) => item !== undefined),
  )
}

/**
 * These reasons count only together with the status `unavailable`. With any other reason, that
 * status isn't believed and the result is `unknown`.
 */
const PROOFS_OF_ABSENCE = [
  'endpoint_missing',
  'connection_refused',
  'malformed_hello',
  'protocol_mismatch',
  'platform_mismatch',
  'methods_missing',
  'build_mismatch',
]
/**
 * These explain an `unknown` result, whatever status the probe gave: `unavailable` with
 * `permission_denied` becomes `unknown` with `permission_denied`.
 */
const OPEN_QUESTIONS = ['probe_timeout', 'permission_denied', 'probe_failed', 'expected_version_missing']

/** Returns the reason why the helper can't be working, as the system sees it, or null if it sees none. */
function observePlatform(snapshot: Fields, variant: string): string | null {
  // Any variant other than the second edition's is treated as the main edition.
  const { service: name } = variant === secondEdition.variant ? secondEdition : mainEdition
  const services: unknown[] = Array.isArray(snapshot.services) ? snapshot.services : []
  // Only the first entry with this edition's name counts. If there is none, the list yields no
  // objection, since absence has to be stated by the status `missing`.
  const service = services.filter(isRecord).find((each) => each.name === name)
  if (service?.status === 'missing') return 'service_missing'
  if (service?.status === 'present' && (service.state === 'Stopped' || service.state === 'Paused'))
    return 'service_not_running'
  const daemon = isRecord(snapshot.smappservice) ? snapshot.smappservice : {}
  const needsApproval = daemon.status === 'present' && daemon.state === 'requires_approval'
  return snapshot.source === 'macos_readonly' && needsApproval ? 'requires_system_approval' : null
}

/** Returns whether the helper works. `snapshot` is a `ServiceSnapshot`, but is checked: it may come from a file. */
export function classifyHelperAvailability(snapshot: unknown, variant: string): HelperAvailability {
  const evidence = isRecord(snapshot) ? snapshot : {}
  const probe = isRecord(evidence.helper_probe) ? evidence.helper_probe : {}
  // A probe in another schema is treated like no probe at all: both values are undefined, and
  // without an objection from the system the result is `fresh_probe_missing`.
  const { status, reason } = probe.schema_version === 1 ? probe : {}
  const observation = observePlatform(evidence, variant)
  // An answer from the helper doesn't outweigh a system that reports its service as stopped. As
  // one of the two must be outdated or mistaken, the result is `unknown` rather than a choice
  // between them.
  if (status === 'available' && reason === 'hello_verified')
    return observation
      ? { status: 'unknown', reason: 'conflicting_observations' }
      : { status: 'available', reason }
  // The system's reason goes before the probe's. With a missing service and a probe that timed
  // out, the result is `unavailable` with `service_missing`, not `unknown`.
  if (observation) return { status: 'unavailable', reason: observation }
  if (isText(reason) && status === 'unavailable' && PROOFS_OF_ABSENCE.includes(reason))
    return { status: 'unavailable', reason }
  return {
    status: 'unknown',
    reason: isText(reason) && OPEN_QUESTIONS.includes(reason) ? reason : 'fresh_probe_missing',
  }
}

interface AssessedRepair {
  variant: string
  outcome: string
  completion_observation?: string
  service_before?: unknown
  service_after?: unknown
}

/**
 * The first rule that matches decides, so the order matters: later rules rely on the cases that
 * earlier ones have taken out.
 */
function judge(
  { outcome, completion_observation: completion }: AssessedRepair,
  before: HelperAvailability['status'],
  after: HelperAvailability['status'],
): [RepairAssessment['category'], string] {
  // This also covers an interrupted repair, whose snapshots can't show the effect of something
  // that didn't end.
  if (outcome !== 'succeeded' && outcome !== 'failed') return ['not_completed', 'execution_not_completed']
  if (completion === 'after_client_restart') return ['inconclusive', 'post_observation_after_restart']
  // This stands before the check for `failed`, because a helper that is gone afterwards is a clear
  // finding whatever the repair reported. A `before` of `unknown` also ends in
  // `unavailable_after`, as a loss needs a helper that was seen working.
  if (after === 'unavailable')
    return before === 'available'
      ? ['regressed_observed', 'availability_lost']
      : ['unavailable_after', 'post_check_unavailable']
  if (outcome === 'failed') return ['inconclusive', 'execution_not_succeeded']
  // Past this line the helper is available afterwards and its earlier state is known, so the last
  // choice is only between `available` and `unavailable`.
  if (after !== 'available' || before === 'unknown') return ['inconclusive', 'insufficient_evidence']
  return before === 'available'
    ? ['already_available', 'both_checks_available']
    : ['recovered_observed', 'availability_restored']
}

/** Returns what a repair has changed, as far as the snapshots before and after it can show. */
export function assessRepair(repair: AssessedRepair): RepairAssessment {
  // Both snapshots are classified with the same variant, so that they speak about the same
  // service. One that is absent gives `unknown`, not an error.
  const before = classifyHelperAvailability(repair.service_before, repair.variant)
  const after = classifyHelperAvailability(repair.service_after, repair.variant)
  const [category, reason] = judge(repair, before.status, after.status)
  return {
    schema_version: 1,
    scope: 'helper_service_availability',
    category,
    reason,
    before,
    after,
    causality: 'not_established',
    network_functionality: 'not_assessed',
  }
}

export function summarizeRepairResult(result: RepairResult): RepairResultSummary {
  const { ok, cancelled, timedOut, stage, errorCode, exitCode } = result
  const code = readErrorCode(errorCode)
  // Spreading `false` adds nothing, so a field that fails its check is absent from the result.
  // Only the listed fields are copied, which keeps a free-text message out.
  return {
    ok: ok === true,
    ...(cancelled === true && { cancelled }),
    ...(timedOut === true && { timed_out: timedOut }),
    ...(/^[a-z_]{1,40}$/.test(stage) && { stage }),
    ...(code !== undefined && { error_code: code }),
    ...(Number.isSafeInteger(exitCode) && { exit_code: exitCode }),
  }
}
