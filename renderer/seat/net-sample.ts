import { reportRoomNet } from '../core/api/room-network'
import { bridge } from '../core/bridge'
import { isRoomGoneError, refreshActiveRoom, useActiveRoom } from './active-room'
import { isLeavingActiveRoom } from './join-attempt'
import { renewRoomLeaseNow } from './lease-renewal'
import { isRoomConnected, publicOverlayState } from './overlay-state'

const SAMPLE_MS = 20_000

/** The last measurement of the room's network by the room's page. */
export interface RoomQualitySample {
  roomId: number
  /** The mean of all members. */
  latencyMs: number | null
  /** The largest loss among the members, rounded. */
  lossPct: number | null
  link: 'relay' | 'p2p' | ''
}

let latestRoomQualitySample: RoomQualitySample | null = null

/** Called by the room's page with each measurement, and with null while the room's network isn't connected. */
export function setRoomQualitySample(sample: RoomQualitySample | null): void {
  latestRoomQualitySample = sample
}

/**
 * Reports the state of the room's network to the server. While the network is down, `virtual_ip` is empty: the report
 * then only says that the user still holds the seat.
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
  // While the machine slept, the server may have ended the seat and the lease, so both are checked immediately.
  const unsubscribe = bridge().app.onSystemResume(() => {
    void sendRoomNetSample()
    renewRoomLeaseNow()
  })
  return () => {
    clearInterval(timer)
    unsubscribe()
  }
}
