import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { bindWindowVisibility, pollWhileVisible, trackWindowMaximized, windowMaximized } from './window-state'

let push = (_value: boolean) => {}
let answer = (_value: boolean) => {}
beforeEach(() => {
  vi.useFakeTimers()
  const subscribe = (listener: (value: boolean) => void) => {
    push = listener
    return () => {}
  }
  const isMaximized = () => new Promise<boolean>((resolve) => (answer = resolve))
  vi.stubGlobal('vostrala', {
    window: { onVisibilityChange: subscribe, onMaximizedChange: subscribe, isMaximized },
  })
})

test('polls only while the window is shown, and at once when it comes back', async () => {
  bindWindowVisibility()
  const task = vi.fn()
  const scope = effectScope()
  scope.run(() => pollWhileVisible(task, 1000))
  vi.advanceTimersByTime(2500)
  expect(task).toHaveBeenCalledTimes(3)

  push(false)
  await nextTick()
  vi.advanceTimersByTime(5000)
  expect(task).toHaveBeenCalledTimes(3)

  push(true)
  await nextTick()
  expect(task).toHaveBeenCalledTimes(4)
  scope.stop()
  vi.advanceTimersByTime(5000)
  expect(task).toHaveBeenCalledTimes(4)
})

test('a change that arrives before the answer is not undone by it', async () => {
  trackWindowMaximized()
  push(true)
  answer(false)
  await nextTick()
  expect(windowMaximized.value).toBe(true)
})
