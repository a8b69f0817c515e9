import type { OverlayTarget, TransportProto } from '../../bridge'

/** If one of these changes, it is another target. Everything else in a lease may change under a running core. */
export interface TargetTraits {
  roomId: string
  provider: string
  epoch: number
  forcedRelay: boolean
  latencyFirst: boolean
  transportProto: TransportProto
  customArgs: string
}

export const traitsOf = ({ roomId, lease, ...choices }: OverlayTarget): TargetTraits => ({
  roomId,
  provider: lease.provider,
  epoch: lease.epoch,
  forcedRelay: lease.transport.forced_relay === true,
  latencyFirst: choices.latencyFirst === true,
  transportProto: choices.transportProto ?? 'auto',
  customArgs: choices.customArgs?.trim() ?? '',
})

/** Returns the names of the traits that differ. `before` has the traits of the running core or of another target. */
export function changedTraits(before: TargetTraits, wanted: TargetTraits): (keyof TargetTraits)[] {
  return (Object.keys(wanted) as (keyof TargetTraits)[]).filter((trait) => before[trait] !== wanted[trait])
}

export function sameOverlayTarget(a: OverlayTarget | null, b: OverlayTarget | null): boolean {
  if (!a || !b) return a === b
  return changedTraits(traitsOf(a), traitsOf(b)).length === 0
}

/** Whether a room stays on its TCP relay: while the lease forces a relay and the user hasn't chosen a transport. */
export function keepsQosLock(target: OverlayTarget | null, lockedRoomId: string | undefined): boolean {
  if (!target) return false
  const { roomId, forcedRelay, transportProto } = traitsOf(target)
  return roomId === lockedRoomId && forcedRelay && transportProto === 'auto'
}

/** JSON with sorted keys: equal texts mean equal values, in whatever order the server wrote them. */
export function stableJson(value: unknown): string {
  return JSON.stringify(value, (_key, inner: unknown) =>
    inner && typeof inner === 'object' && !Array.isArray(inner)
      ? Object.fromEntries(Object.entries(inner).toSorted(([a], [b]) => a.localeCompare(b)))
      : inner,
  )
}
