/*
 * Runs the sampler on fake timers against a simulated Windows, which notes the second at which it
 * is asked and answers 1.5 seconds later. The tests move the time forward with `seconds`, which
 * also lets waiting promises continue, and then look at the collected samples.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProcessRunner } from '../../../system/process-runner'
import type { Fields } from '../../shapes'
import { startRuntimeSampler } from './runtime-sampler'

// This must come before `start`, which reads the time and sets timers at once.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const metric = {
  pid: 7,
  type: 'Browser',
  cpu: { percentCPUUsage: 3 },
  memory: { workingSetSize: 200, peakWorkingSetSize: 300 },
} as Electron.ProcessMetric

/** Starts the sampler on a simulated Windows. `adapters` is the state of its network; null: it can't be read. */
function start(platform: NodeJS.Platform = 'win32') {
  const windows = { adapters: 1 as number | null, askedAt: [] as number[] }
  const begun = performance.now()
  const run: ProcessRunner = async (_file, _args, { signal }) => {
    windows.askedAt.push((performance.now() - begun) / 1000)
    await new Promise((resolve) => setTimeout(resolve, 1500))
    if (signal?.aborted || windows.adapters === null)
      return { error: { message: '', code: 1 }, stdout: '', stderr: '' }
    const value = { status: 'present', captured_at: new Date().toISOString(), adapters: windows.adapters }
    const lines = [
      // `elapsed_ms` is different in each run of the script. This alone must not count as a change of the network.
      { diagnostic_record: 'phase', phase: 'adapters', elapsed_ms: 0 },
      { diagnostic_record: 'snapshot', value },
      { diagnostic_record: 'phase', phase: 'complete', elapsed_ms: Math.round(performance.now()) },
    ]
    return { error: null, stdout: lines.map((line) => JSON.stringify(line)).join('\r\n'), stderr: '' }
  }
  const samples: Fields[] = []
  // Twenty metrics are more than the 16 that a sample may hold, and `undefined` selects the
  // sampler's default clock.
  const stop = startRuntimeSampler(
    (sample) => samples.push(sample),
    () => Array(20).fill(metric),
    undefined,
    { platform, env: {}, run },
  )
  return { windows, samples, stop }
}
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)

test('a line every ten seconds, and the network once a minute when it has changed', async () => {
  const { windows, samples, stop } = start()
  // The third question is asked at 120 seconds and answered at 121.5, so 125 seconds include its
  // answer and twelve ticks.
  await seconds(125)
  const periodic = samples.filter((sample) => 'event_loop_delay_ms' in sample)
  expect(periodic).toHaveLength(12)
  expect(periodic[0]).toMatchObject({
    event_loop_delay_ms: 0,
    free_memory: expect.any(Number),
    processes: expect.toSatisfy((processes: unknown[]) => processes.length === 16),
  })
  expect(windows.askedAt).toEqual([0, 60, 120])
  const changes = () => samples.filter((sample) => sample.network_changed)
  // Three answers came, but they differ only in their times, so one sample was sent.
  expect(changes()).toHaveLength(1)
  expect(samples.filter((sample) => sample.interfaces_changed)).toHaveLength(1)

  windows.adapters = 2
  await seconds(60)
  expect(changes().at(-1)).toMatchObject({ network_state: { adapters: 2 } })
  stop()
  // The question asked at 180 seconds was answered at 181.5, so at 185 the sampler's tick was the
  // last timer left, and `stop` has to clear it.
  expect(vi.getTimerCount()).toBe(0)
})

test('a Windows that does not answer is asked less and less', async () => {
  const { windows } = start()
  windows.adapters = null
  await seconds(1330)
  // A pause begins with the failed answer, and questions are asked on whole minutes. The first
  // failure at 1.5 seconds blocks until 61.5, so 60 is too early and 120 is next. The failure at
  // 121.5 blocks until 241.5, hence 300. From the fourth failure on, the pause stays at 300
  // seconds.
  expect(windows.askedAt).toEqual([0, 120, 300, 600, 960, 1320])
  windows.adapters = 1
  await seconds(420)
  // The last failure, at 1321.5, blocks until 1621.5. The question at 1680 succeeds, so the next
  // one follows after a minute.
  expect(windows.askedAt.slice(-2)).toEqual([1680, 1740])
})

test('a Mac is asked for nothing that only Windows has', async () => {
  const { windows, samples } = start('darwin')
  await seconds(60)
  expect(windows.askedAt).toEqual([])
  // Six ticks and one list of interfaces make seven.
  expect(samples).toHaveLength(7)
})
