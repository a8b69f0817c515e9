import type { OverlayTarget } from '../../../bridge'
import { effectiveLadder, QOS_RUNG_NAME } from '../connect/ladder'
import { messageOf } from '../error-message'
import type { OverlayMachine } from '../machine'
import { rungInUse, type RunningCore, type RungInUse } from '../running-core'
import { stableJson } from '../target'

interface ConnectorChange {
  add: string[]
  remove: string[]
}

/** Connectors that stay are in neither list: taking them away would drop the room. */
export const connectorChange = (running: string[], wanted: string[]): ConnectorChange => ({
  add: wanted.filter((url) => !running.includes(url)),
  remove: running.filter((url) => !wanted.includes(url)),
})

/** Returns the same rung of the new lease. Null if anything but its connectors has changed. */
function findSuccessor(core: RunningCore, target: OverlayTarget): RungInUse | null {
  const rung = effectiveLadder(target)[core.rung]
  if (!rung || rung.peers.length === 0) return null
  const isQosRelay = core.rungName === QOS_RUNG_NAME && rung.proto === 'tcp' && rung.relay === 'force'
  const next = rungInUse(rung, core.rung, core.rungName)
  const isSame =
    (rung.name === core.rungName || isQosRelay) &&
    next.rungProto === core.rungProto &&
    next.rungRelay === core.rungRelay &&
    next.rungFecEnabled === core.rungFecEnabled
  return isSame ? next : null
}

/** Called when the server has changed the relays. Moves the running core to the new ones. False if it must restart. */
export async function tryHotSwapRelays(
  overlay: OverlayMachine,
  core: RunningCore,
  target: OverlayTarget,
): Promise<boolean> {
  const { epoch, config } = target.lease
  if (!core.online || !core.backend.updateConnectors || stableJson(config) !== core.configKey) return false
  const successor = findSuccessor(core, target)
  if (!successor) return false

  const { add, remove } = connectorChange(core.rungPeers, successor.rungPeers)
  const isCurrent = overlay.watchGeneration()
  if (add.length > 0 || remove.length > 0) {
    try {
      if (!(await core.backend.updateConnectors(add, remove))) return false
    } catch (error) {
      console.warn('[overlay] 中继热切换失败，回退为重启核心', error)
      overlay.trace('relay_hotswap_fallback', { epoch, error: messageOf(error) })
      return false
    }
    // `core` is updated even if the target has changed meanwhile: the next step must know how the core really runs.
    core.rungPeers = successor.rungPeers
    if (!isCurrent()) return true
  }
  core.epoch = epoch
  // The state must name the new epoch, because quality measurements of any other epoch are ignored.
  overlay.update({ epoch })
  overlay.trace('relay_hotswap', { epoch, add, remove })
  return true
}
