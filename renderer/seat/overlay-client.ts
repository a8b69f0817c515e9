import { defineStore } from 'pinia'
import { computed, onScopeDispose, shallowRef } from 'vue'
import { initialOverlayState, type OverlayFinding, type OverlayState } from '../../bridge'
import { bridge } from '../core/bridge'
import { storeContainer } from '../core/data'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import { captureException } from '../core/errors'

const useStore = defineStore('overlay', () => ({ state: shallowRef<OverlayState>(initialOverlayState) }))
const mirror = () => useStore(storeContainer)

function failureText({ phase, errorClass }: OverlayState): string | null {
  if (phase !== 'failed') return null
  return errorClass === 'status_recovery_exhausted'
    ? '暂时无法恢复连接，请点击重试；仍失败请重启客户端或联系客服'
    : '连接失败，请重试；多次失败请联系客服'
}

/** What the user can do something about. */
const isForUser = ({ code, fixable }: OverlayFinding) =>
  ['needs_system_approval', 'core_spawn_blocked'].includes(code) ||
  (fixable && ['helper_unavailable', 'backend_missing'].includes(code))

/** The room's network as users see it: in their words, without what only helps those who search for a fault. */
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

let holders = 0
let unsubscribe = () => {}

function follow() {
  let told = false
  unsubscribe = bridge().overlay.onStateChange((state) => {
    told = true
    mirror().state = state
  })
  bridge()
    .overlay.state()
    .then((state) => {
      // A change that came before this answer is the newer of the two.
      if (!told) mirror().state = state
    })
    .catch(() => {})
}

/** Takes this machine out of the room's network; false when there was nothing to leave for that room. */
async function leave(roomId?: number): Promise<boolean> {
  const current = mirror().state.roomId
  if (roomId !== undefined && current && current !== String(roomId)) return false
  const state = await bridge().overlay.leave(roomId === undefined ? undefined : String(roomId))
  if (!state) return false
  mirror().state = state
  return true
}

async function leaveInBackground(roomId?: number): Promise<void> {
  try {
    await leave(roomId)
  } catch (error) {
    captureException(error, 'renderer:overlay:leave')
  }
}

/** The page's link to the room's network. It follows the network's state for as long as any caller's scope lives. */
export function useOverlay() {
  if (holders++ === 0) follow()
  onScopeDispose(() => {
    if (--holders === 0) unsubscribe()
  })
  return { state: publicOverlayState, leave, leaveInBackground }
}
