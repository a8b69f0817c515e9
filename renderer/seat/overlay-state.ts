import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { initialOverlayState, type OverlayFinding, type OverlayState } from '../../bridge'
import { storeContainer } from '../core/data'
import { diagnosticsVisible } from '../core/diagnostics-mode'

const useStore = defineStore('overlay', () => ({ state: shallowRef<OverlayState>(initialOverlayState) }))

/** The last state that the main process has reported. Views read `publicOverlayState` instead. */
export const mirror = () => useStore(storeContainer)

function failureText({ phase, errorClass }: OverlayState): string | null {
  if (phase !== 'failed') return null
  return errorClass === 'status_recovery_exhausted'
    ? '暂时无法恢复连接，请点击重试；仍失败请重启客户端或联系客服'
    : '连接失败，请重试；多次失败请联系客服'
}

/** Whether the user can do something about this finding. */
const isForUser = ({ code, fixable }: OverlayFinding) =>
  ['needs_system_approval', 'core_spawn_blocked'].includes(code) ||
  (fixable && ['helper_unavailable', 'backend_missing'].includes(code))

/** The network's state as users see it: in plain words, and without details that only help to find a fault. */
export const publicOverlayState = computed<OverlayState>(() => {
  const { state } = mirror()
  if (diagnosticsVisible.value) return state
  return {
    ...state,
    error: failureText(state),
    diagnostics: state.diagnostics.filter(isForUser),
    commands: null,
  }
})

/** Returns the finding that keeps the network down until the user does something about it. */
export const obstacleOf = ({ diagnostics }: OverlayState): OverlayFinding | undefined =>
  diagnostics.find((finding) => finding.severity === 'error' && isForUser(finding))

/** Whether the main process has stopped trying until the user removes the obstacle. Other obstacles don't stop it. */
export function waitsForUser(state: OverlayState): boolean {
  const code = obstacleOf(state)?.code
  return state.phase === 'failed' && (code === 'needs_system_approval' || code === 'backend_missing')
}

/** Whether games can use this room's network now. */
export const isRoomConnected = ({ roomId, phase, virtualIp }: OverlayState, room: number): boolean =>
  roomId === String(room) && (phase === 'online' || phase === 'degraded') && Boolean(virtualIp)
