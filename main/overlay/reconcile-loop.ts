import type { RepairResult } from '../../bridge'
import type { Barrier } from './barrier'
import { messageOf } from './error-message'
import { OverlayMachine } from './machine'
import { reconcileStep } from './reconcile-step'
import { resetStatusRecovery } from './recovery/status-recovery'
import { coreGone } from './running-core'

const STEP_EVERY_MS = 2_000

/** Ends a maintenance; with a barrier, no step runs before every core behind it is down. */
export type MaintenanceRelease = (result: RepairResult, barrier?: Barrier) => Promise<void>

/** Runs the steps: never two at a time, and none while the helper is repaired. */
export class ReconcileLoop extends OverlayMachine {
  protected busy = false
  /** The step under way as it is: it may reject. */
  protected inFlight: Promise<void> | null = null
  /** The same step for those who only wait for its end. */
  protected guarded: Promise<void> = Promise.resolve()

  /** Runs one step, or joins the one under way. A step that throws becomes a state, not a rejection. */
  reconcile(): Promise<void> {
    if (this.maintenance || this.busy) return this.guarded
    this.busy = true
    const isCurrent = this.watchGeneration()
    this.inFlight = reconcileStep(this)
    this.guarded = this.finishStep(this.inFlight, isCurrent)
    return this.guarded
  }

  private async finishStep(step: Promise<void>, isCurrent: () => boolean) {
    try {
      await step
    } catch (error) {
      if (!this.maintenance) this.publishFailure(error)
    } finally {
      this.busy = false
      this.inFlight = null
    }
    // Something changed while the step ran: don't let it wait for the next tick.
    if (!isCurrent() && this.timer) void this.reconcile()
  }

  private publishFailure(error: unknown) {
    const message = messageOf(error)
    // A core that can't be stopped fails every step alike; once is enough.
    if (this.state.errorClass === 'internal' && this.state.error === message) return
    console.error('[overlay] step failed', error)
    const core = this.running ? {} : coreGone
    this.update({ ...core, phase: 'failed', error: message, errorClass: 'internal' })
  }

  protected ensureTimer() {
    this.timer ??= this.clock.every(STEP_EVERY_MS, () => void this.reconcile())
  }

  /** Keeps all steps out while the helper is repaired. Rejects when the step under way fails. */
  async beginMaintenance(id: string): Promise<MaintenanceRelease> {
    if (this.maintenance) throw new Error('组网维护已在进行')
    this.maintenance = id
    this.host.cancelPreparation?.()
    this.targetGeneration += 1
    this.history.event('maintenance_started', { maintenance_id: id })
    try {
      await this.inFlight
    } catch (error) {
      this.maintenance = null
      this.history.event('maintenance_finished', { maintenance_id: id, result: 'acquire_failed' })
      throw error
    }
    let isReleased = false
    return async (result, barrier) => {
      if (isReleased || this.maintenance !== id) return barrier?.arrive()
      isReleased = true
      try {
        if (!result.cancelled) await this.teardown()
      } finally {
        // The others wait here for this one, whatever became of its core.
        await barrier?.arrive()
        this.endMaintenance(id, result)
      }
    }
  }

  private endMaintenance(id: string, { ok, cancelled, timedOut, operationId }: RepairResult) {
    const result = ok ? 'succeeded' : cancelled ? 'cancelled' : timedOut ? 'timed_out' : 'failed'
    this.history.event('maintenance_finished', { maintenance_id: id, operation_id: operationId, result })
    this.maintenance = null
    this.liftPauses()
    // The next try must not show what the repair has mended.
    if (ok) this.update({ diagnostics: [] })
    resetStatusRecovery(this)
    if (this.timer) void this.reconcile()
  }
}
