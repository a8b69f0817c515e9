import { afterEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useCopied } from './copied'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('only the newest copy is marked, and none that failed or was forgotten on its way', async () => {
  vi.useFakeTimers()
  const writes: { resolve: () => void; reject: (reason: Error) => void }[] = []
  const copyText = () => new Promise<void>((resolve, reject) => writes.push({ resolve, reject }))
  vi.stubGlobal('vostrala', { app: { copyText } })
  const scope = effectScope()
  const { copied, mark, copy, forget } = scope.run(() => useCopied<number>())!

  const [first, second] = [copy('a', 1), copy('b', 2)]
  writes[1]!.resolve()
  await second
  writes[0]!.resolve()
  await first
  expect([copied.value, mark.value]).toEqual([true, 2])

  const failing = copy('c', 3)
  writes[2]!.reject(new Error('busy'))
  await expect(failing).rejects.toThrow('busy')
  expect([copied.value, mark.value]).toEqual([false, null])

  const late = copy('d', 4)
  forget()
  writes[3]!.resolve()
  await late
  expect([copied.value, vi.getTimerCount()]).toEqual([false, 0])
  scope.stop()
})
