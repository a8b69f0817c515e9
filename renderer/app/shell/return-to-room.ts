import { computed } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import type { OverlayState } from '../../../bridge'
import { currentJoinAttempt, overlayPhaseText, rungLabel, useActiveRoom, useOverlay } from '../../seat'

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

/** The way back to the room that the user is in, with the state of its network; null while they are looking at it. */
export function useReturnToRoom() {
  const route = useRoute()
  const router = useRouter()
  const { activeRoom } = useActiveRoom()
  const { state } = useOverlay()

  return computed(() => {
    const room = activeRoom.value
    if (!room || (route.name === 'room' && Number(route.params.id) === room.id)) return null
    const { roomId, phase, virtualIp } = state.value
    const usable = phase === 'online' || phase === 'degraded'
    const connected = usable && roomId === String(room.id) && Boolean(virtualIp)
    // Only the room's own page brings back a network that is off.
    const resting = phase === 'off' && !currentJoinAttempt.value
    return {
      title: room.title,
      working: !connected && !resting,
      tone: tones[phase] ?? ('idle' as const),
      label: connected || resting ? '返回房间' : overlayPhaseText(state.value, true),
      tooltip: `返回「${room.title}」 · ${resting ? '网络未连接，返回后会自动连接' : networkText(state.value)}`,
      open: () => void router.push({ name: 'room', params: { id: room.id } }),
    }
  })
}
