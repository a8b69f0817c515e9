import { computed, ref, watch } from 'vue'
import type { OverlayState, TransportProto } from '../../../bridge'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import {
  applyHostRelayToggle,
  effectiveForceRelay,
  networkCustomArgs,
  networkLatencyFirst,
  networkTransportProto,
  obstacleOf,
  overlayPhaseText,
  rungLabel,
  setRoomForceRelay,
  setRoomLatencyFirst,
  setRoomTransportProto,
  waitsForUser,
} from '../../seat'
import { failureText } from '../../ui'
import type { RoomPage } from './room-page'

export const RELOAD_WARNING = '切换后会重新加载房间网络，可能断开游戏连接！'

const transportProtoOptions: { value: TransportProto; label: string }[] = [
  { value: 'auto', label: '听从下发' },
  { value: 'tcp', label: 'TCP' },
  { value: 'udp', label: 'UDP' },
  { value: 'both', label: 'TCP+UDP' },
]

const transportProtoLabel = (proto: string) =>
  transportProtoOptions.find(({ value }) => value === proto)?.label ?? proto

function phaseText(state: OverlayState, seated: boolean): string {
  if (state.errorClass !== 'status_recovering') {
    if (state.phase === 'online') return '房间网络已建立'
    if (state.phase === 'degraded') return '房间网络已建立（中继）'
    if (state.phase === 'connecting')
      return state.rung > 0 ? `正在连接（第 ${state.rung + 1} 种方式）` : '正在连接'
  }
  return overlayPhaseText(state, seated)
}

/** The state of the room's network, and the settings that the user and the host can change. */
export function useRoomNetwork(page: RoomPage) {
  const { room, roomId, state, hasSeat, notice } = page
  const relayConfirm = ref<boolean | null>(null)
  const relayAllConfirm = ref<boolean | null>(null)
  const latencyFirstConfirm = ref<boolean | null>(null)
  const transportProtoConfirm = ref<TransportProto | null>(null)
  const customArgsOpen = ref(false)
  const repairingHelper = ref(false)

  async function applyRelayAll(forceRelay: boolean) {
    await api.updateRoomForceRelay(roomId, forceRelay)
    page.patchRoom({ force_relay: forceRelay })
  }

  const relayedForAll = () => room.value?.force_relay
  watch(relayedForAll, (forced, forcedBefore) => {
    if (forced === undefined || forcedBefore === undefined) return
    if (!applyHostRelayToggle(roomId) || page.isHost.value) return
    notice.show(
      forced
        ? '房主已为全员开启增强连接，正在重新连接房间网络'
        : '房主已关闭全员增强连接，正在重新连接房间网络',
      { tone: 'info' },
    )
  })

  /** The text for a connection that the user has stopped. It isn't restored until the user asks for it. */
  const stoppedText = computed(() => {
    if (!page.connectionStopped.value || page.busy.value) return ''
    if (state.value.phase === 'failed') return '连接未能停止'
    return hasSeat.value && state.value.phase === 'off' ? '连接已停止' : ''
  })

  const openBackgroundServiceSettings = () =>
    bridge()
      .app.openBackgroundServiceSettings()
      .catch(() => notice.show('打不开系统设置，请手动进入「系统设置 → 通用 → 登录项与扩展」'))
  const repairHelper = () => void (repairingHelper.value = true)

  // The notice has the buttons of the network panel, too: in many windows the panel is only visible after scrolling.
  const remedies = {
    needs_system_approval: { label: '打开系统设置', run: openBackgroundServiceSettings },
    backend_missing: { label: '恢复组网组件', run: repairHelper },
    helper_unavailable: { label: '修复组网服务', run: repairHelper },
  }
  for (const [code, action] of Object.entries(remedies))
    notice.follow(() => {
      const obstacle = hasSeat.value && !repairingHelper.value ? obstacleOf(state.value) : undefined
      // A failed entry into the room shows this text, too. If the two texts differed, there would be two notices.
      return obstacle?.code === code ? failureText(obstacle.message, '') : ''
    }, action)

  return {
    phaseLabel: computed(() => stoppedText.value || phaseText(state.value, hasSeat.value)),
    recovering: computed(
      () =>
        hasSeat.value &&
        !page.connected.value &&
        !stoppedText.value &&
        !waitsForUser(state.value) &&
        state.value.errorClass !== 'status_recovery_exhausted',
    ),
    rungLabel,
    forceRelay: computed(() => room.value?.force_relay === true || effectiveForceRelay(roomId)),
    relayConfirm,
    relayConfirmMessage: computed(() =>
      relayConfirm.value
        ? RELOAD_WARNING
        : `关闭增强连接可能会导致连接不稳定、游戏卡顿或掉线。${RELOAD_WARNING}`,
    ),
    askRelay: (wanted: boolean) => void (relayConfirm.value = wanted),
    setRoomForceRelay,
    relayAllConfirm,
    applyRelayAll,
    networkLatencyFirst,
    latencyFirstConfirm,
    setRoomLatencyFirst,
    networkTransportProto,
    transportProtoOptions,
    transportProtoConfirm,
    transportProtoLabel,
    setRoomTransportProto,
    networkCustomArgs,
    customArgsOpen,
    openBackgroundServiceSettings,
    repairingHelper,
    repairHelper,
  }
}
