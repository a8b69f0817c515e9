import type { RoomNetLease } from '@vostrala/api/records/net'
import { effectScope, watch } from 'vue'
import type { OverlayState } from '../../bridge'
import { bridge } from '../core/bridge'
import { nextTarget } from './generations'
import { joinCancelled } from './join-attempt'
import { scheduleLeaseRenewal } from './lease-renewal'
import { isRoomConnected, mirror, obstacleOf, publicOverlayState } from './overlay-state'
import { buildOverlayTarget, effectiveForceRelay, roomNetChoice } from './overlay-target'

const READY_LIMIT_MS = 120_000

async function sendTarget(roomId: number, lease: RoomNetLease, retry: boolean, current: AbortSignal) {
  roomNetChoice.value = { roomId: String(roomId), forceRelay: effectiveForceRelay(roomId) }
  const target = buildOverlayTarget(roomId, lease)
  const { overlay } = bridge()
  const state = await (retry ? overlay.want(target, true) : overlay.want(target))
  if (current.aborted) throw joinCancelled()
  mirror().state = state
  scheduleLeaseRenewal(roomId, lease)
}

/** Starts the room's network and keeps its lease valid. `retry` restarts a network that the main process gave up on. */
export const enter = (roomId: number, lease: RoomNetLease, retry = false): Promise<void> =>
  sendTarget(roomId, lease, retry, nextTarget())

/** Enters the network and waits until it is up. Throws if it fails, takes too long or is no longer wanted. */
export async function enterReady(roomId: number, lease: RoomNetLease, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted()
  const before = mirror().state
  const retry = before.roomId === String(roomId) && before.errorClass === 'status_recovery_exhausted'
  const current = nextTarget()
  const stops: (() => void)[] = []

  const outcome = new Promise<void>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('进入房间超时，请稍后再试')), READY_LIMIT_MS)
    const cancel = () => reject(joinCancelled())
    for (const source of [current, signal]) {
      source?.addEventListener('abort', cancel)
      stops.push(() => source?.removeEventListener('abort', cancel))
    }

    // Until `want` has answered, the state is still that of the previous try, so it is ignored.
    let answered = false
    function judge(state: OverlayState) {
      if (!answered || state.roomId !== String(roomId)) return
      if (isRoomConnected(state, roomId)) resolve()
      else if (state.phase === 'failed')
        reject(new Error(obstacleOf(state)?.message || state.error || '进入房间失败'))
    }
    // The scope is detached, because the entry continues when the view that started it is gone.
    const scope = effectScope(true)
    scope.run(() => watch(publicOverlayState, judge, { flush: 'sync' }))
    stops.push(
      () => clearTimeout(timer),
      () => scope.stop(),
    )

    sendTarget(roomId, lease, retry, current).then(() => {
      answered = true
      judge(publicOverlayState.value)
    }, reject)
  })
  await outcome.finally(() => stops.forEach((stop) => stop()))
}
