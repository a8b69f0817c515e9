import type { OverlayState } from '../../bridge'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import { currentJoinAttempt } from './join-attempt'
import { waitsForUser } from './overlay-state'

const phaseTexts: Partial<Record<OverlayState['phase'], string>> = {
  preparing: '正在准备网络',
  connecting: '正在连接',
  unknown: '暂时无法确认连接状态',
  failed: '正在恢复连接',
}

/** Returns a text on the state of the room's network. `seated` says whether the user is in the room. */
export function overlayPhaseText(state: OverlayState, seated: boolean): string {
  const { errorClass, phase } = state
  if (waitsForUser(state)) return '等待你处理'
  if (errorClass === 'status_recovery_exhausted') return '自动恢复未成功，请重试'
  if (errorClass === 'status_recovering') return '连接状态异常，正在恢复'
  if (phaseTexts[phase]) return phaseTexts[phase]
  if (!seated) return '尚未进入房间'
  // During an entry, the phase is `off` until the lease arrives. The text must not speak of a reconnection then.
  return currentJoinAttempt.value?.signal.aborted === false ? '正在准备网络' : '正在重新连接'
}

/** Names the way in which the network is connected. The text is empty for the first rung, which is the normal way. */
export function rungLabel({ forcedRelay, rung, rungName }: OverlayState): string {
  if (forcedRelay) return '增强连接'
  if (rung <= 0) return ''
  if (rungName === 'udp-relay') return '已切换到中继连接'
  if (rungName === 'tcp-relay') return '已切换到 TCP 中继'
  return diagnosticsVisible.value ? `已降级到「${rungName}」` : '已切换到备用连接方式'
}
