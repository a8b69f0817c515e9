import { readonly, ref, shallowRef, triggerRef, watch, type Ref } from 'vue'
import { accountSignal, onAccountReset, useAccount } from '../core/data'

/** One attempt to enter a room. */
export interface JoinAttempt {
  readonly roomId: number
  readonly controller: AbortController
  readonly signal: AbortSignal
  /** The progress, set by the attempt's body: 0 confirming the room, 1 requesting the lease, 2 connecting. */
  readonly stage: Ref<0 | 1 | 2>
  /** The join call to the server while it is pending. */
  joining: Promise<unknown> | null
  readonly done: Promise<void>
  /** Throws if the attempt is no longer wanted. The body calls this after each wait. */
  check(): void
  /** Waits for the join call. A cancellation waits too, so that its leave request can't reach the server first. */
  join<T>(call: Promise<T>): Promise<T>
}

/** The error that every cancelled wait throws. Callers recognise it with `isAbort` and show no message. */
export const joinCancelled = () => new DOMException('进入房间已取消', 'AbortError')

const current = shallowRef<JoinAttempt | null>(null)
const cancelledRoom = ref<number | null>(null)

/** The current attempt. A cancelled one stays until its body has ended; watchers also run when it is cancelled. */
export const currentJoinAttempt: Readonly<Ref<JoinAttempt | null>> = current
/** The room that was left or whose entry was cancelled. Nothing connects to it or renews its lease automatically. */
export const cancelledJoinRoomId = readonly(cancelledRoom)
/** True while the user is leaving a room. No other room can be entered during that time. */
export const exitingRoom = ref(false)
let exitedRoomId: number | undefined

const activeRoomId = () => useAccount().currentActiveRoom?.id

/** Whether the user is leaving the active room. Their seat may already be gone, so nothing is sent about the room. */
export const isLeavingActiveRoom = (): boolean => exitingRoom.value && exitedRoomId === activeRoomId()

/** Sets `exitingRoom` while `exit` runs. `exit` leaves the room and ends when the page's own state shows that. */
export async function whileExiting<T>(exit: () => Promise<T>): Promise<T> {
  const account = accountSignal()
  exitedRoomId = activeRoomId()
  exitingRoom.value = true
  try {
    return await exit()
  } finally {
    if (!account.aborted) exitingRoom.value = false
  }
}

/** Resolves when no exit from the active room is running any more, whether the user has left or stayed. */
export const exitSettled = () =>
  new Promise<void>((resolve) => {
    if (isLeavingActiveRoom()) watch(exitingRoom, () => resolve(), { once: true })
    else resolve()
  })

function createAttempt(roomId: number, body: (attempt: JoinAttempt) => Promise<void>): JoinAttempt {
  const account = accountSignal()
  const controller = new AbortController()
  const attempt: JoinAttempt = {
    roomId,
    controller,
    signal: controller.signal,
    stage: ref(0),
    joining: null,
    // The body starts later than this line, because the attempt must be the current one when it runs.
    done: Promise.resolve()
      .then(() => {
        attempt.check()
        return body(attempt)
      })
      .finally(() => {
        if (current.value === attempt) current.value = null
      }),
    check() {
      controller.signal.throwIfAborted()
      if (account.aborted || current.value !== attempt) throw joinCancelled()
    },
    async join(call) {
      attempt.joining = call
      try {
        return await call
      } finally {
        if (attempt.joining === call) attempt.joining = null
      }
    },
  }
  return attempt
}

/** Runs `body` as the only attempt. A second call for the same room waits for the running attempt instead. */
export function beginJoinAttempt(
  roomId: number,
  body: (attempt: JoinAttempt) => Promise<void>,
): Promise<void> {
  const running = current.value
  if (exitingRoom.value || (running?.signal.aborted && running.joining))
    return Promise.reject(new Error('正在退出房间，请稍后再试'))
  if (running && !running.signal.aborted)
    return running.roomId === roomId ? running.done : Promise.reject(new Error('请先取消当前房间的连接'))
  const attempt = createAttempt(roomId, body)
  cancelledRoom.value = null
  current.value = attempt
  return attempt.done
}

/** Cancels the attempt. Resolves when the server has answered its join call: a seat can't be given up before. */
export async function cancelJoinAttempt(roomId = current.value?.roomId): Promise<void> {
  if (roomId === undefined) return
  cancelledRoom.value = roomId
  const running = current.value
  if (running?.roomId !== roomId) return
  running.controller.abort(joinCancelled())
  triggerRef(current)
  await running.joining?.catch(() => {})
}

/** Called when the user asks for this room again. Its page may then connect automatically again. */
export function clearCancelledJoin(roomId: number): void {
  if (cancelledRoom.value === roomId) cancelledRoom.value = null
}

onAccountReset(() => {
  void cancelJoinAttempt()
  current.value = null
  cancelledRoom.value = null
  exitingRoom.value = false
})
