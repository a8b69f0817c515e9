import type { OverlayState, OverlayTarget } from '../../../bridge'
import type { CoreSample } from '../backends/backend'
import type { OverlayMachine } from '../machine'
import { measureQuality } from '../quality/quality'
import {
  dropUnprovenFallback,
  proveFallback,
  tryConnectivityFallback,
} from '../recovery/connectivity-fallback'
import { classifyCoreFailure } from '../recovery/core-failure'
import { coreGone, type RunningCore } from '../running-core'
import { emitReport } from './join-report'
import { effectiveLadder, rungTimeout } from './ladder'
import { startRung } from './rung-start'
import { applySample, traceOnline } from './sampling'

const STEADY_AFTER_MS = 30_000

const connected = (core: RunningCore): Partial<OverlayState> => ({
  phase: core.rung === 0 ? 'online' : 'degraded',
  rung: core.rung,
  rungName: core.rungName,
  error: null,
  errorClass: '',
})

export function goOnline(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  sample: CoreSample,
) {
  core.online = true
  core.onlineAt = overlay.now()
  proveFallback(overlay)
  traceOnline(overlay, core, sample)
  applySample(overlay, core, sample, connected(core))
  overlay.history.endStep('online')
  overlay.history.sample(sample, overlay.state)
  emitReport(overlay, target, core, 'online')
}

export async function stayOnline(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  sample: CoreSample,
) {
  if (core.onlineAt !== null && overlay.now() - core.onlineAt >= STEADY_AFTER_MS) overlay.retryFailures = 0
  // If an earlier step threw an error, the phase is `failed` although the core went on working. It is corrected here.
  applySample(overlay, core, sample, overlay.state.phase === 'failed' ? connected(core) : {})
  await measureQuality(overlay, target, core, sample)
}

/** Called when an online room has lost its transport for too long. The rung's time limit starts again at `since`. */
export function loseTransport(overlay: OverlayMachine, core: RunningCore, since: number) {
  core.online = false
  core.onlineAt = null
  core.rungStartedAt = since
  overlay.attemptStartedAt = since
  overlay.note('transport_lost', {
    rung: core.rung,
    rung_name: core.rungName,
    fec_enabled: core.rungFecEnabled,
  })
  overlay.history.step('wait_connection')
  overlay.update({ phase: 'connecting', error: null, errorClass: '' })
}

export async function keepConnecting(
  overlay: OverlayMachine,
  target: OverlayTarget,
  core: RunningCore,
  sample: CoreSample,
  isReady: boolean,
) {
  applySample(overlay, core, sample)
  overlay.history.sample(sample, overlay.state)
  if (isReady) overlay.history.step('wait_connection')
  const rung = effectiveLadder(target)[core.rung]
  if (overlay.now() - core.rungStartedAt <= rungTimeout(rung)) return
  // The fallback changes how the core binds its sockets. That only helps a core that already has its virtual address.
  if (isReady && (await tryConnectivityFallback(overlay, target, core))) return
  await climbLadder(overlay, target, core)
}

/** Called when a rung has timed out. Starts the next rung, or repeats the whole ladder after a pause. */
async function climbLadder(overlay: OverlayMachine, target: OverlayTarget, core: RunningCore) {
  dropUnprovenFallback(overlay)
  overlay.history.endStep('timeout')
  overlay.history.event('rung_timeout', { rung: core.rung })
  overlay.trace('rung_timeout', { rung: core.rung, rung_name: core.rungName })

  const isCurrent = overlay.watchGeneration()
  const known = classifyCoreFailure(core.backend.tail())
  await overlay.teardown()
  if (!isCurrent()) return

  const next = core.rung + 1
  if (next < effectiveLadder(target).length) {
    await startRung(overlay, target, next)
    return
  }
  const errorClass = known === 'unknown' ? 'timeout' : known
  overlay.backoff()
  overlay.update({ ...coreGone, phase: 'failed', error: '所有连接方式都试过了，还是连不上', errorClass })
  emitReport(overlay, target, core, 'failed', { errorClass })
}
