import { computed } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import type { OverlayState } from '../../../bridge'
import {
  cancelledJoinRoomId,
  clearCancelledJoin,
  currentJoinAttempt,
  exitingRoom,
  isRoomConnected,
  isSeatedHere,
  overlayPhaseText,
  rungLabel,
  useActiveRoom,
  useOverlay,
  waitsForUser,
} from '../../seat'

const tones: Partial<Record<OverlayState['phase'], 'good' | 'warn' | 'bad'>> = {
  online: 'good',
  degraded: 'warn',
  preparing: 'warn',
  connecting: 'warn',
  unknown: 'warn',
  failed: 'bad',
}

function networkText(state: OverlayState): string {
  const { phase, virtualIp, forcedRelay } = state
  if (phase !== 'online' && phase !== 'degraded') return overlayPhaseText(state, true)
  const way = phase === 'degraded' || forcedRelay ? rungLabel(state) : ''
  return (virtualIp || '已连接') + (way && `（${way}）`)
}

/** Returns the button back to the user's room, with the network's state. Null while they are on the room's page. */
export function useReturnToRoom() {
  const route = useRoute()
  const router = useRouter()
  const { activeRoom } = useActiveRoom()
  const { state } = useOverlay()

  /** Returns the button's label and the network's state while nothing tries to connect, else null. */
  function restingTexts(roomId: number): [label: string, network: string] | null {
    const { phase, errorClass } = state.value
    if (exitingRoom.value) return ['返回房间', '']
    // The user has stopped this connection, so only the user can start it again.
    if (cancelledJoinRoomId.value === roomId)
      return ['重试连接', phase === 'failed' ? '连接未能停止' : '连接已停止']
    if (errorClass === 'status_recovery_exhausted' || waitsForUser(state.value)) {
      const text = overlayPhaseText(state.value, true)
      return [text, text]
    }
    const isIdle = phase === 'off' && !isSeatedHere.value && !currentJoinAttempt.value
    return isIdle ? ['返回房间', '网络未连接，返回后会自动连接'] : null
  }

  return computed(() => {
    const room = activeRoom.value
    if (!room || (route.name === 'room' && Number(route.params.id) === room.id)) return null
    const connected = isRoomConnected(state.value, room.id)
    const resting = connected ? null : restingTexts(room.id)
    const [label, network] = resting ?? [
      connected ? '返回房间' : overlayPhaseText(state.value, true),
      networkText(state.value),
    ]
    return {
      title: room.title,
      working: !connected && !resting,
      tone: tones[state.value.phase] ?? ('idle' as const),
      label,
      tooltip: `返回「${room.title}」${network && ` · ${network}`}`,
      open() {
        if (!exitingRoom.value) clearCancelledJoin(room.id)
        void router.push({ name: 'room', params: { id: room.id } })
      },
    }
  })
}
