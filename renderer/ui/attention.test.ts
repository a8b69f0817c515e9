import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { noteTask, useUnasked } from './attention'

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

test('a dialog that itself waits for an answer holds nothing up, although it stood under one that came unasked', async () => {
  const wanted = ref(true)
  const scope = effectScope()
  scope.run(() => useUnasked(() => wanted.value))
  await vi.advanceTimersByTimeAsync(1000)
  const asking = document.body.appendChild(document.createElement('dialog'))
  const taskEnded = noteTask()
  wanted.value = false
  await nextTick()
  const goOn = vi.fn()
  void taskEnded(() => true).then(goOn)
  await vi.advanceTimersByTimeAsync(1000)
  expect(goOn).toHaveBeenCalled()
  asking.remove()
  scope.stop()
})
