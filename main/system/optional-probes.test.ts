/*
 * Runs real child processes through one set of probes and checks what is counted, what is logged
 * and where the memory ends.
 */
import { expect, test, vi } from 'vitest'
import { createOptionalProbes } from './optional-probes'
import { runProcess } from './process-runner'

test('remembers each kind of failure once, and only so many', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { runOptionalProbe, recordProbeFailure, optionalProbeFailures } = createOptionalProbes(runProcess)
  await expect(runOptionalProbe('node', process.execPath, ['-p', '1 + 1'])).resolves.toBe('2\n')
  await expect(runOptionalProbe('missing', '/nowhere/program', [])).resolves.toBe('')
  await runOptionalProbe('missing', '/nowhere/program', [])
  await runOptionalProbe('failing', process.execPath, ['-e', 'process.exit(3)'])
  recordProbeFailure('odd', null)
  // The second run of `missing` raises a count instead of adding an entry, so four failures give
  // three entries.
  expect(optionalProbeFailures()).toMatchObject([
    { probe: 'missing', code: 'ENOENT', count: 2 },
    { probe: 'failing', code: 'EXIT_NONZERO', count: 1 },
    { probe: 'odd', code: 'UNKNOWN' },
  ])
  expect(warn).toHaveBeenCalledTimes(3)
  // Each new name is a new kind. Three are known already, so 29 of these 40 are kept.
  for (let probe = 0; probe < 40; probe++) recordProbeFailure(`probe ${probe}`, { killed: true })
  expect(optionalProbeFailures()).toHaveLength(32)
  warn.mockRestore()
})
