import { expect, test, vi } from 'vitest'
import { computed } from 'vue'
import {
  beginJoinAttempt,
  cancelJoinAttempt,
  cancelledJoinRoomId,
  clearCancelledJoin,
  currentJoinAttempt,
  exitingRoom,
} from './join-attempt'
import { holdNext, pass, switchAccount, track, useTestNetwork } from './network.fixture'

useTestNetwork()

/** Starts an entry. The test answers its join call and its lease request through `join` and `lease`. */
function startEntry(roomId: number) {
  const call = vi.fn(async () => {})
  const [join, lease] = [holdNext(call), holdNext(call)]
  const done = beginJoinAttempt(roomId, async (attempt) => {
    await attempt.join(call())
    attempt.check()
    await call()
    attempt.check()
  })
  return Object.assign(track(done), { join, lease, call })
}

test('there is one attempt at a time, and a second caller for its room shares it', async () => {
  const [first, second, other] = [startEntry(7), startEntry(7), startEntry(8)]
  first.join.resolve()
  first.lease.resolve()
  await pass()
  expect([first.outcome, second.outcome, other.outcome]).toEqual(['done', 'done', '请先取消当前房间的连接'])
  expect(second.call).not.toHaveBeenCalled()
  expect(currentJoinAttempt.value).toBe(null)
})

test('a cancellation shows at once, but it and new attempts wait for the join call', async () => {
  const busy = computed(() => currentJoinAttempt.value?.signal.aborted === false)
  const entry = startEntry(7)
  await pass()
  await cancelJoinAttempt(5)
  expect(busy.value).toBe(true)

  const cancel = track(cancelJoinAttempt())
  const early = startEntry(8)
  await pass()
  expect([busy.value, cancelledJoinRoomId.value]).toEqual([false, 7])
  expect([cancel.outcome, early.outcome]).toEqual(['pending', '正在退出房间，请稍后再试'])
  entry.join.reject(new Error('房间已满员'))
  await pass()
  expect(cancel.outcome).toBe('done')

  clearCancelledJoin(8)
  expect(cancelledJoinRoomId.value).toBe(7)
  clearCancelledJoin(7)
  expect(cancelledJoinRoomId.value).toBe(null)
})

test('past its join call a cancelled attempt is replaced, and its end leaves the new one alone', async () => {
  const old = startEntry(7)
  old.join.resolve()
  await pass()
  await cancelJoinAttempt(7)
  startEntry(8)
  old.lease.resolve()
  await pass()
  expect([old.outcome, currentJoinAttempt.value?.roomId, cancelledJoinRoomId.value]).toEqual([
    '进入房间已取消',
    8,
    null,
  ])
})

test('an exit refuses new attempts; the next account starts without either', async () => {
  const entry = startEntry(7)
  entry.join.resolve()
  exitingRoom.value = true
  const refused = startEntry(7)
  await pass()
  switchAccount(2)
  expect([currentJoinAttempt.value, cancelledJoinRoomId.value, exitingRoom.value]).toEqual([
    null,
    null,
    false,
  ])
  entry.lease.resolve()
  await pass()
  expect([entry.outcome, refused.outcome]).toEqual(['进入房间已取消', '正在退出房间，请稍后再试'])
})
