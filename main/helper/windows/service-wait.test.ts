import { expect, test, vi } from 'vitest'
import { createFastClock } from '../../../dev/helper/fast-clock'
import type { WindowsServiceSnapshot } from '../evidence/windows-service'
import { waitWindowsServiceStart } from './service-wait'

const MINUTE = 60_000
const ours = {
  name: 'VostralaHelper',
  status: 'present',
  installation_owner_verified: true,
  installed_path_matches: true,
  executable_exists: true,
}
const pending = { ...ours, state: 'Start Pending', checkpoint: 1, wait_hint_ms: 20_000 }
const delayed = { ...ours, state: 'Stopped', exit_code: 1077, start_mode: 2, delayed_auto_start: true }
const running = { ...ours, state: 'Running' }

const snapshot = (service: WindowsServiceSnapshot, uptime = 60 * MINUTE, source = 'native_scm') => ({
  source,
  status: 'present',
  system_uptime_ms: uptime,
  services: [service],
})

async function wait(
  snapshots: WindowsServiceSnapshot[],
  answersAfter = Infinity,
  signal = new AbortController().signal,
) {
  const clock = createFastClock()
  const startedAt = clock.now()
  const connect = vi.fn(async () => connect.mock.calls.length > answersAfter)
  const connected = await waitWindowsServiceStart({
    service: 'VostralaHelper',
    serviceState: async () => (snapshots.length > 1 ? snapshots.shift()! : snapshots[0]!),
    connect,
    isCompatible: () => true,
    signal,
    clock,
  })
  return { connected, attempts: connect.mock.calls.length, elapsed: clock.now() - startedAt }
}

test.each([
  [
    'starts slowly but visibly',
    [snapshot(pending), snapshot({ ...pending, checkpoint: 2 }), snapshot(running)],
  ],
  [
    'waits for its turn after boot',
    [snapshot(delayed, MINUTE), snapshot(pending, MINUTE), snapshot(running)],
  ],
  ['came up before the client', [snapshot(running, MINUTE)]],
])('connects to a service that %s', async (_case, snapshots) => {
  await expect(wait(snapshots, 3)).resolves.toMatchObject({ connected: true, attempts: 4 })
})

test.each([
  ['stopped', snapshot({ ...ours, state: 'Stopped', exit_code: 1 }, MINUTE)],
  ['still stopped long after boot', snapshot(delayed)],
  ['running for long and yet silent', snapshot(running)],
  ['installed by somebody else', snapshot({ ...pending, installation_owner_verified: false })],
  ['known only from hearsay', snapshot(pending, MINUTE, 'windows_sc_fallback')],
])('leaves a service that is %s to a repair', async (_case, state) => {
  await expect(wait([state], 0)).resolves.toMatchObject({ connected: false, attempts: 0 })
})

test('gives a service up that has stopped moving', async () => {
  const stalled = await wait([snapshot(pending)])
  expect(stalled).toMatchObject({ connected: false })
  expect(stalled.elapsed).toBeGreaterThanOrEqual(20_000)
  expect(stalled.elapsed).toBeLessThan(23_000)
  const silent = await wait([snapshot(pending), snapshot(running)])
  expect(silent.elapsed).toBeLessThan(12_000)
})
