import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useUnasked } from './attention'

beforeEach(() => void vi.useFakeTimers())

test('what has come unasked during a dialog is shown one at a time after it, also while the first still loads', async () => {
  const dialog = document.body.appendChild(document.createElement('dialog'))
  const wanted = [ref(true), ref(true)]
  const scope = effectScope()
  const shown = scope.run(() => wanted.map((it) => useUnasked(() => it.value)))!
  const seen = async () => {
    await vi.advanceTimersByTimeAsync(1000)
    return shown.map(({ value }) => value)
  }
  expect(await seen()).toEqual([false, false])
  dialog.remove()
  expect(await seen()).toEqual([true, false])
  wanted[0]!.value = false
  await nextTick()
  expect(await seen()).toEqual([false, true])
  scope.stop()
})
