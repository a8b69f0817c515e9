import type { SettleResult } from '@vostrala/api/records/rooms'
import { onScopeDispose, readonly, ref, shallowRef, watch, type Ref } from 'vue'
import { useRouter, type RouteLocationRaw } from 'vue-router'
import { api } from '../../core/api'
import { accountSignal, refreshRoomDetail } from '../../core/data'
import { points } from '../../people'
import { cancelJoinAttempt, clearActiveRoom, exitingRoom, whileExiting } from '../../seat'
import { failureText } from '../../ui'
import type { RoomPage } from './room-page'

type RoomAction = 'exit' | 'dismiss'

/** The server's part of the exit, already done. If only the network didn't stop, a retry must not request it again. */
interface ExitRecord {
  action: RoomAction
  result: SettleResult | null
}

async function tellServer(roomId: number, action: RoomAction): Promise<ExitRecord> {
  if (action === 'exit') return { action, result: await api.leaveRoom(roomId) }
  await api.dismissRoom(roomId)
  return { action, result: null }
}

/** Leaving the room, dismissing it, and leaving only its page. */
export function useRoomExit(page: RoomPage, progressDismissed: Ref<boolean>) {
  const { roomId, room, error } = page
  const router = useRouter()
  const roomAction = ref<RoomAction | null>(null)
  const roomActionError = ref('')
  const settle = shallowRef<SettleResult | null>(null)
  let record: ExitRecord | null = null
  let exitTarget: RouteLocationRaw = { name: 'lobby' }

  function backTarget(): RouteLocationRaw {
    const club = room.value?.club_id
    return club ? { name: 'clubs', query: { club } } : { name: 'lobby' }
  }

  function openRoomAction(action: RoomAction) {
    if (exitingRoom.value) return
    progressDismissed.value = true
    roomActionError.value = ''
    roomAction.value = action
  }

  async function run(action: RoomAction) {
    const account = accountSignal()
    const target = record ? exitTarget : backTarget()

    roomActionError.value = ''
    error.value = ''
    const isJoining = page.runningAttempt() !== null && !page.hasSeat.value
    const cancelled = cancelJoinAttempt(roomId)
    const network = page.overlay.leave(roomId).catch(() => 'failed' as const)
    if (isJoining) {
      // The page can close now. The seat is given back in the background, once the join has been answered.
      roomAction.value = null
      void router.push(target)
    }
    try {
      await cancelled
      if (account.aborted) return
      const done = record?.action === action ? record : await tellServer(roomId, action)
      if (account.aborted) return
      record = done
      exitTarget = target
      clearActiveRoom(roomId)
      if (page.shown.aborted) forgetSeat()

      const outcome = await network
      if (page.shown.aborted || outcome === 'superseded') return
      if (outcome === 'failed') throw new Error('已退出房间，但本机组网未能停止，请重试退出或重启客户端')
      roomAction.value = null
      if (done.result?.settled && points(done.result.exp) > 0) settle.value = done.result
      else void router.push(target)
    } catch (failure) {
      if (account.aborted) return
      error.value = roomActionError.value = failureText(failure, '退出房间失败')
      // The page is gone, so nobody reads this error. If the server kept the seat, the title bar now leads back to it.
      if (page.shown.aborted) void api.refreshMe().catch(() => {})
    } finally {
      await network
    }
  }

  async function exit(action: RoomAction) {
    if ((room.value || record) && !exitingRoom.value) await whileExiting(() => run(action))
  }

  /**
   * Refreshes the cached room. Its old seat would make the page skip the join if the user returned soon. This waits
   * until the page has closed: without the seat, the page would look empty, or lack the exit button after a failure.
   */
  function forgetSeat() {
    if (record) void refreshRoomDetail(roomId)
    record = null
  }
  onScopeDispose(forgetSeat)
  // A new entry begins a new stay, so the next exit must be sent to the server again.
  watch(page.runningAttempt, (attempt) => attempt && (record = null), { flush: 'sync' })

  function finishExit() {
    settle.value = null
    void router.push(exitTarget)
  }

  return {
    roomAction,
    roomActionBusy: readonly(exitingRoom),
    roomActionError,
    settle,
    openRoomAction,
    exitRoom: () => exit('exit'),
    dismiss: () => exit('dismiss'),
    finishExit,
    backgroundRoom: () => void router.push(backTarget()),
  }
}
