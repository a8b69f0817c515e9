import { randomUUID } from 'node:crypto'
import type { RepairResult } from '../../bridge'
import { createBarrier } from './barrier'
import type { OverlayController } from './controller'
import type { MaintenanceRelease } from './reconcile-loop'

type Repair<Args extends unknown[]> = (...args: Args) => Promise<RepairResult>

/** Returns a function that repairs the helper while no controller runs a step. Calls during a repair share it. */
export function runMaintenanceAcross<Args extends unknown[]>(
  controllers: Pick<OverlayController, 'beginMaintenance'>[],
  repair: Repair<Args>,
): Repair<Args> {
  let running: Promise<RepairResult> | null = null

  async function run(args: Args): Promise<RepairResult> {
    const id = randomUUID()
    const entries = await Promise.allSettled(controllers.map((controller) => controller.beginMaintenance(id)))
    const releases = entries.flatMap((entry) => (entry.status === 'fulfilled' ? entry.value : []))
    const refusal = entries.find((entry) => entry.status === 'rejected')
    if (refusal) {
      await releaseAll(releases, { ok: false, stage: 'client' }).catch(() => {})
      throw refusal.reason
    }
    let result: RepairResult = { ok: false, stage: 'client' }
    try {
      result = await repair(...args)
    } finally {
      const released = releaseAll(releases, result)
      // After a failed repair, stopping the cores may fail, too. The second error must not hide the first one.
      await (result.ok ? released : released.catch(() => {}))
    }
    return result
  }

  return (...args) =>
    (running ??= run(args).finally(() => {
      running = null
    }))
}

async function releaseAll(releases: MaintenanceRelease[], result: RepairResult) {
  const barrier = createBarrier(releases.length)
  const outcomes = await Promise.allSettled(releases.map((release) => release(result, barrier)))
  const failure = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failure) throw failure.reason
}

/** Called at quit. Stops every core first: the clean-up after that ends the connection that all of them share. */
export async function shutdownAcross(controllers: OverlayController[], limitMs: number): Promise<void> {
  const barrier = createBarrier(controllers.length)
  await Promise.all(controllers.map((controller) => controller.shutdown(limitMs, barrier)))
}
