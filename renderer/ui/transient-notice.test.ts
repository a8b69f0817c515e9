import { beforeEach, expect, test, vi } from 'vitest'
import { useTransientNotice, type NoticeSlot } from './transient-notice'

beforeEach(() => void vi.useFakeTimers())

const undo = { label: '撤销', run: () => {} }

/** How long the slot still shows its notice. */
function staysFor(slot: NoticeSlot) {
  let ms = 0
  while (slot.current.value && ms < 20_000) {
    vi.advanceTimersByTime(100)
    ms += 100
  }
  return ms
}

test.each([
  ['a plain notice', {}, 4000],
  ['one with an action', { action: undo }, 8000],
  ['one with its own duration', { action: undo, duration: 600 }, 600],
])('%s goes away by itself', (_case, options, ms) => {
  const slot = useTransientNotice()
  slot.show('出错了', options)
  expect(staysFor(slot)).toBe(ms)
})

test('a repeat keeps the notice and its time starts again; another tone is a new notice', () => {
  const slot = useTransientNotice()
  slot.show('出错了')
  vi.advanceTimersByTime(3000)
  slot.show('出错了')
  expect(slot.current.value?.id).toBe(1)
  vi.advanceTimersByTime(3000)
  expect(slot.current.value).not.toBeNull()
  slot.show('出错了', { tone: 'success' })
  expect(slot.current.value).toMatchObject({ id: 2, tone: 'success' })
  slot.show('')
  expect(slot.current.value?.id).toBe(2)
})

test.each([
  ['most of it', 2000, {}, 2000],
  ['too little to read', 3000, {}, 1500],
  ['with an action', 2000, { action: undo }, 6000],
])('after a pause the rest of the time remains: %s', (_case, before, options, after) => {
  const slot = useTransientNotice()
  slot.show('已保存', options)
  vi.advanceTimersByTime(before)
  slot.pause()
  vi.advanceTimersByTime(60_000)
  expect(slot.current.value).not.toBeNull()
  slot.resume()
  expect(staysFor(slot)).toBe(after)
})

test('an action may show the next notice', () => {
  const slot = useTransientNotice()
  slot.show('已移出好友', { action: { label: '撤销', run: () => slot.show('已恢复', { tone: 'success' }) } })
  slot.runAction()
  expect(slot.current.value?.text).toBe('已恢复')
})
