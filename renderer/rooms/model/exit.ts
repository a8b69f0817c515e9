import type { SettleResult } from '@vostrala/api/records/rooms'
import { onScopeDispose, readonly, ref, shallowRef, watch, type Ref } from 'vue'
import { useRouter, type RouteLocationRaw } from 'vue-router'
import { api } from '../../core/api'
import { accountEpoch, refreshRoomDetail } from '../../core/data'
import { inTime } from '../../core/request'
import { points } from '../../people'
import { cancelJoinAttempt, clearActiveRoom, exitingRoom } from '../../seat'
import { failureText } from '../../ui'
import type { RoomPage } from './room-page'

type RoomAction = 'exit' | 'dismiss'

/** What the server has already done: a retry after a network that wouldn't stop must not ask it again. */
interface ExitRecord {
  roomId: number
  action: RoomAction
  result: SettleResult | null
}

async function tellServer(roomId: number, action: RoomAction): Promise<ExitRecord> {
  if (action === 'exit') return { roomId, action, result: await api.leaveRoom(roomId) }
  await api.dismissRoom(roomId)
  return { roomId, action, result: null }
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
    const id = roomId.value
    const earlier = record?.roomId === id ? record : null
    if ((!room.value && !earlier) || exitingRoom.value) return
    const epoch = accountEpoch.value
    const sameAccount = () => epoch === accountEpoch.value
    const stillHere = page.visit()
    const target = earlier ? exitTarget : backTarget()

    exitingRoom.value = true
    roomActionError.value = ''
    error.value = ''
    const cancelled = cancelJoinAttempt(id)
    const network = page.overlay.leave(id).catch(() => 'failed' as const)
    try {
      await cancelled
      if (!sameAccount()) return
      const done = earlier?.action === action ? earlier : await inTime(tellServer(id, action))
      if (!sameAccount()) return
      record = done
      exitTarget = target
      clearActiveRoom(id)
      if (!stillHere()) forgetSeat()

      const outcome = await network
      if (!stillHere() || outcome === 'superseded') return
      if (outcome === 'failed') throw new Error('已退出房间，但本机组网未能停止，请重试退出或重启客户端')
      roomAction.value = null
      if (done.result?.settled && points(done.result.exp) > 0) settle.value = done.result
      else void router.push(target)
    } catch (failure) {
      if (sameAccount()) error.value = roomActionError.value = failureText(failure, '退出房间失败')
    } finally {
      await network
      if (sameAccount()) exitingRoom.value = false
    }
  }

  /**
   * The cached room still shows the seat, and a quick return would skip the join. It is fetched only once the page
   * has moved on: until then a failed exit needs its button, and a finished one shouldn't flash an empty room.
   */
  function forgetSeat() {
    if (record) void refreshRoomDetail(record.roomId)
    record = null
  }
  onScopeDispose(forgetSeat)
  page.onRoomChange(() => {
    forgetSeat()
    roomAction.value = null
    settle.value = null
  })
  // A new entry is a new stay, of whose end the server has to be told again.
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
    exitRoom: () => run('exit'),
    dismiss: () => run('dismiss'),
    finishExit,
    backgroundRoom: () => void router.push(backTarget()),
  }
}
