/*
 * These tests pin how evidence about the helper is cleaned, how it is turned into an availability,
 * and how two availabilities become a verdict on a repair. The probe and service snapshots built
 * at the top are shared by the tables below, so changing one of them shifts several cases at once.
 */
import { expect, test } from 'vitest'
import type { RepairResult } from '../../../bridge'
import {
  assessRepair,
  classifyHelperAvailability,
  sanitizeServiceEvidence,
  summarizeRepairResult,
} from './repair-assessment'

const probe = (status: string, reason: string) => ({ helper_probe: { schema_version: 1, status, reason } })
const answers = probe('available', 'hello_verified')
const service = (name: string, status: string, state?: string) => ({ services: [{ name, status, state }] })
const awaitsApproval = {
  source: 'macos_readonly',
  smappservice: { status: 'present', state: 'requires_approval' },
}

test('keeps only what can name nobody', () => {
  // Eleven objects wrap the text, but objects are kept at depths 0 to 9 only. The one at depth 9
  // loses its member and stays as `{}`, inside nine outer objects.
  let deep: unknown = 'x'
  for (let level = 0; level < 11; level++) deep = { value: deep }
  // `program` and `path` fall by their key, `name` by the slashes in its value, `reason` by being
  // one character too long, and `count` by not being finite.
  const evidence = {
    at: '2026-05-01T10:00:00.000Z',
    program: 'helper',
    path: 'C:/Users/me',
    name: 'C:/Users/me',
    reason: 'x'.repeat(129),
    count: Infinity,
    entries: Array.from({ length: 70 }, (_, count) => ({ count })),
  }
  const clean = sanitizeServiceEvidence(evidence) as typeof evidence
  expect(Object.keys(clean)).toEqual(['at', 'entries'])
  expect(clean.entries).toHaveLength(64)
  expect(JSON.stringify(sanitizeServiceEvidence(deep))).toBe('{"value":'.repeat(9) + '{}' + '}'.repeat(9))
})

// The variant is `offline`, whose service is `VostralaHelper`. An entry under another name must
// therefore neither contradict the probe nor count as a missing service.
test.each([
  ['answers', answers, 'available', 'hello_verified'],
  [
    'answers, though its service is stopped',
    { ...answers, ...service('VostralaHelper', 'present', 'Stopped') },
    'unknown',
    'conflicting_observations',
  ],
  [
    'answers beside another edition’s stopped service',
    { ...answers, ...service('VostralaWandertuftHelper', 'missing') },
    'available',
    'hello_verified',
  ],
  [
    'has no service',
    { ...probe('unknown', 'probe_timeout'), ...service('VostralaHelper', 'missing') },
    'unavailable',
    'service_missing',
  ],
  ['waits for the user', awaitsApproval, 'unavailable', 'requires_system_approval'],
  ['is of another build', probe('unavailable', 'build_mismatch'), 'unavailable', 'build_mismatch'],
  ['is silent', probe('unknown', 'probe_timeout'), 'unknown', 'probe_timeout'],
  ['was not asked', undefined, 'unknown', 'fresh_probe_missing'],
])('a helper that %s', (_case, snapshot, status, reason) => {
  expect(classifyHelperAvailability(snapshot, 'offline')).toEqual({ status, reason })
})

const gone = probe('unavailable', 'endpoint_missing')
const unsure = probe('unknown', 'probe_timeout')

// Outcomes repeat, so `%#` adds the row's index to tell the titles apart. The third row shows that
// a helper still gone after a failed repair is `unavailable_after`, not merely `inconclusive`.
test.each([
  ['interrupted', answers, answers, 'not_completed', 'execution_not_completed'],
  ['succeeded', answers, gone, 'regressed_observed', 'availability_lost'],
  ['failed', gone, gone, 'unavailable_after', 'post_check_unavailable'],
  ['failed', gone, answers, 'inconclusive', 'execution_not_succeeded'],
  ['succeeded', answers, answers, 'already_available', 'both_checks_available'],
  ['succeeded', gone, answers, 'recovered_observed', 'availability_restored'],
  ['succeeded', unsure, answers, 'inconclusive', 'insufficient_evidence'],
  ['succeeded', gone, unsure, 'inconclusive', 'insufficient_evidence'],
])('a repair that %s (%#)', (outcome, before, after, category, reason) => {
  const repair = { variant: 'offline', outcome, service_before: before, service_after: after }
  expect(assessRepair(repair)).toMatchObject({ category, reason })
  // A check made after a restart says nothing about the moment the repair ended, so even the
  // `regressed_observed` row turns inconclusive.
  const late = assessRepair({ ...repair, completion_observation: 'after_client_restart' })
  expect(late.category).toBe(outcome === 'interrupted' ? 'not_completed' : 'inconclusive')
})

test('a result is reduced to its codes', () => {
  // The text `'true'` isn't the boolean, so `ok` becomes false. The error text and the message
  // must not reach the summary.
  const result = { ok: 'true', stage: 'spawn', errorCode: 'no such file', exitCode: 5, message: '失败' }
  expect(summarizeRepairResult(result as unknown as RepairResult)).toEqual({
    ok: false,
    stage: 'spawn',
    exit_code: 5,
  })
})
