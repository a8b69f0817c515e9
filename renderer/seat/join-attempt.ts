import { readonly, ref, shallowRef, triggerRef, watch, type Ref } from 'vue'
import { accountSignal, onAccountReset, useAccount } from '../core/data'

/** One entry into one room. */
export interface JoinAttempt {
  readonly roomId: number
  readonly controller: AbortController
  readonly signal: AbortSignal
  /** Written by the body: 0 confirming the room, 1 taking the lease, 2 connecting. */
  readonly stage: Ref<0 | 1 | 2>
  /** The server's join call while it is in flight. */
  joining: Promise<unknown> | null
  readonly done: Promise<void>
  /** Throws once the attempt is no longer wanted; the body calls it after each wait. */
  check(): void
  /** Waits for the join call and makes a cancellation wait for it too, so that no leave overtakes it. */
  join<T>(call: Promise<T>): Promise<T>
}

/** What every wait that is cut short throws. Callers know it by `isAbort` and stay silent. */
export const joinCancelled = () => new DOMException('进入房间已取消', 'AbortError')

const current = shallowRef<JoinAttempt | null>(null)
const cancelledRoom = ref<number | null>(null)

/** A cancelled attempt stays here until its body has settled; observers are told of the cancellation too. */
export const currentJoinAttempt: Readonly<Ref<JoinAttempt | null>> = current
/** The room whose entry was cancelled or that was left: nothing connects to it or renews its lease by itself. */
export const cancelledJoinRoomId = readonly(cancelledRoom)
/** The user is on their way out of a room; no other is entered until that is over. */
export const exitingRoom = ref(false)
let exitedRoomId: number | undefined

const activeRoomId = () => useAccount().currentActiveRoom?.id

/** Nothing asks about the active room while the user leaves it: their seat ends before the answer that says so. */
export const isLeavingActiveRoom = (): boolean => exitingRoom.value && exitedRoomId === activeRoomId()

/** Runs what takes the user out of their room, up to where the page knows that they are out. */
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

/** Resolves as soon as the user has left the active room, or stays after all. */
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
    // Not at once: the attempt has to be the current one before its body runs.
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

/** Runs the body as the one entry there is. A second caller for the same room waits for the first one's. */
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

/** Resolves when the server has answered the attempt's join call, either way: a seat can be given up from then on. */
export async function cancelJoinAttempt(roomId = current.value?.roomId): Promise<void> {
  if (roomId === undefined) return
  cancelledRoom.value = roomId
  const running = current.value
  if (running?.roomId !== roomId) return
  running.controller.abort(joinCancelled())
  triggerRef(current)
  await running.joining?.catch(() => {})
}

/** The user asks for this room again, so its page may connect by itself again. */
export function clearCancelledJoin(roomId: number): void {
  if (cancelledRoom.value === roomId) cancelledRoom.value = null
}

onAccountReset(() => {
  void cancelJoinAttempt()
  current.value = null
  cancelledRoom.value = null
  exitingRoom.value = false
})
