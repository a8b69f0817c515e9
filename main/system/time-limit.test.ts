/*
 * Checks that `limitedSignal` aborts at its limit even after a garbage collection, and passes on
 * the reason of a signal that aborts earlier.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { limitedSignal } from './time-limit'

// The flag only affects contexts created afterwards, so `gc` is fetched from a new one.
setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void

test('a limit comes although nobody else knows of it', async () => {
  const signal = limitedSignal(new AbortController().signal, 50)
  const aborted = new Promise((resolve) => signal.addEventListener('abort', resolve))
  // New objects can't be collected before the next task, so the collection has to wait for it.
  setImmediate(collectGarbage)
  await aborted
  expect(signal.reason).toMatchObject({ name: 'TimeoutError' })
})

test('whoever gives up before the limit is heard at once', () => {
  const asking = new AbortController()
  const before = limitedSignal(asking.signal, 60_000)
  asking.abort('enough')
  // The first signal learns of the abort through its listener, the second is made when it has
  // already happened.
  expect([before.reason, limitedSignal(asking.signal, 60_000).reason]).toEqual(['enough', 'enough'])
})
