import { reportRoomNet } from '../core/api/room-network'
import { bridge } from '../core/bridge'
import { isRoomGoneError, refreshActiveRoom, useActiveRoom } from './active-room'
import { isLeavingActiveRoom } from './join-attempt'
import { renewRoomLeaseNow } from './lease-renewal'
import { isRoomConnected, publicOverlayState } from './overlay-state'

const SAMPLE_MS = 20_000

/** What the room's page measured last of its network. */
export interface RoomQualitySample {
  roomId: number
  /** Mean over the members. */
  latencyMs: number | null
  /** The largest loss among the members, rounded. */
  lossPct: number | null
  link: 'relay' | 'p2p' | ''
}

let latestRoomQualitySample: RoomQualitySample | null = null

/** The room's page hands over each measurement, and null while its network is not connected. */
export function setRoomQualitySample(sample: RoomQualitySample | null): void {
  latestRoomQualitySample = sample
}

/**
 * Tells the server how this client's network for its room is doing. While the network is down an empty `virtual_ip`
 * goes out: it says that the user still holds the seat.
 */
export async function sendRoomNetSample(): Promise<void> {
  const room = useActiveRoom().activeRoom.value
  if (!room || isLeavingActiveRoom()) return
  const state = publicOverlayState.value
  const up = isRoomConnected(state, room.id) ? state.virtualIp! : ''
  const quality = up && latestRoomQualitySample?.roomId === room.id ? latestRoomQualitySample : null
  try {
    await reportRoomNet(room.id, {
      kind: 'sample',
      sample: {
        virtual_ip: up,
        latency_ms: quality?.latencyMs ?? null,
        loss_pct: quality?.lossPct ?? null,
        link_mode: quality?.link ?? '',
      },
    })
  } catch (error) {
    if (isRoomGoneError(error)) await refreshActiveRoom(room.id)
  }
}

export function startNetSampleLoop(): () => void {
  const timer = setInterval(() => void sendRoomNetSample(), SAMPLE_MS)
  // While the machine slept the server may have given up on the seat and on the lease.
  const unsubscribe = bridge().app.onSystemResume(() => {
    void sendRoomNetSample()
    renewRoomLeaseNow()
  })
  return () => {
    clearInterval(timer)
    unsubscribe()
  }
}
