import type { RepairResult } from '../../bridge'
import type { Barrier } from './barrier'
import { messageOf } from './error-message'
import { OverlayMachine } from './machine'
import { reconcileStep } from './reconcile-step'
import { resetStatusRecovery } from './recovery/status-recovery'
import { coreGone } from './running-core'

const STEP_EVERY_MS = 2_000

/** Ends the pause for a helper repair. With `barrier`, no step runs before the cores of all controllers are stopped. */
export type MaintenanceRelease = (result: RepairResult, barrier?: Barrier) => Promise<void>

/** Runs the steps: never two at a time, and none while the helper is repaired. */
export class ReconcileLoop extends OverlayMachine {
  protected busy = false
  /** The running step. It rejects if the step fails. */
  protected inFlight: Promise<void> | null = null
  /** The end of the running step. It never rejects. */
  protected guarded: Promise<void> = Promise.resolve()

  /** Runs one step, or waits for the running one. It never rejects: a failure becomes part of the state. */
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
    // Something has changed during the step, so the next one must not wait for the timer.
    if (!isCurrent() && this.timer) void this.reconcile()
  }

  private publishFailure(error: unknown) {
    const message = messageOf(error)
    // If a core can't be stopped, every step fails in the same way. This is reported only once.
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
        // The other controllers wait until this one arrives. It must arrive even if its core couldn't be stopped.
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
    // The next try must not show problems that the repair has solved.
    if (ok) this.update({ diagnostics: [] })
    resetStatusRecovery(this)
    if (this.timer) void this.reconcile()
  }
}
