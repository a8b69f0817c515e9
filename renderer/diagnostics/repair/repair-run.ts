import { onScopeDispose, ref, shallowRef } from 'vue'
import {
  isRepairStage,
  type RepairOrigin,
  type RepairProgressEvent,
  type RepairResult,
} from '../../../bridge'
import { bridge } from '../../core/bridge'

export interface RepairStep extends Omit<RepairProgressEvent, 'state'> {
  /** 'cancelled' and 'unconfirmed' are only set after the run, for steps whose end was never reported. */
  state: RepairProgressEvent['state'] | 'cancelled' | 'unconfirmed'
}

function stateAfterRun(stage: RepairStep['stage'], result: RepairResult): RepairStep['state'] {
  if (stage === 'elevation' && result.cancelled) return 'cancelled'
  if (stage === 'elevation' && result.ok) return 'succeeded'
  return !result.ok && result.stage === stage ? 'failed' : 'unconfirmed'
}

/** Repairs the helper service at once, and again at each call of `run`. */
export function useRepairRun(
  source: () => RepairOrigin,
  onFinished: (result: RepairResult, steps: RepairStep[]) => void,
) {
  const busy = ref(false)
  const result = shallowRef<RepairResult | null>(null)
  // The array is always replaced, never changed: listeners keep it, and may send it through the bridge.
  const steps = shallowRef<RepairStep[]>([])
  let operationId: string | null = null

  function note(event: RepairProgressEvent) {
    if (!busy.value || !isRepairStage(event.stage)) return
    operationId ??= event.operationId
    if (event.operationId !== operationId) return
    const isListed = steps.value.some(({ stage }) => stage === event.stage)
    steps.value = isListed
      ? steps.value.map((step) => (step.stage === event.stage ? { ...step, state: event.state } : step))
      : [...steps.value, event]
  }

  async function repair(): Promise<RepairResult> {
    try {
      return await bridge().overlay.repairHelper(source())
    } catch (error) {
      const message = (error instanceof Error && error.message) || '修复组网服务失败，请重新安装客户端'
      return { ok: false, stage: 'client', message }
    }
  }

  async function run() {
    if (busy.value) return
    busy.value = true
    result.value = null
    steps.value = []
    operationId = null
    const outcome = await repair()
    steps.value = steps.value.map((step) =>
      step.state === 'running' ? { ...step, state: stateAfterRun(step.stage, outcome) } : step,
    )
    result.value = outcome
    busy.value = false
    onFinished(outcome, steps.value)
  }

  onScopeDispose(bridge().overlay.onRepairProgress(note))
  void run()

  return { busy, result, steps, run }
}
