import { beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { NoAnswerError } from '../core/request/epoch'
import { useTransientNotice, type NoticeSlot } from './transient-notice'

beforeEach(() => void vi.useFakeTimers())

const undo = { label: '撤销', run: () => {} }

/** Returns how many milliseconds the slot still shows its notice. */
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
  slot.show('已保存', { tone: 'success', ...options })
  expect(staysFor(slot)).toBe(ms)
})

const texts = (slot: NoticeSlot) => slot.notices.value.map(({ text }) => text)

test('bad news stays until it is closed, and no later notice hides it', () => {
  const slot = useTransientNotice()
  slot.show('进入房间失败')
  slot.show('声音会直接发出去', { tone: 'warning' })
  slot.show('已保存', { tone: 'success' })
  slot.show('已复制', { tone: 'success' })
  expect(texts(slot)).toEqual(['已复制', '声音会直接发出去', '进入房间失败'])
  vi.advanceTimersByTime(3_600_000)
  expect(texts(slot)).toEqual(['声音会直接发出去', '进入房间失败'])
  slot.dismiss(slot.notices.value[1]!.id)
  expect(texts(slot)).toEqual(['声音会直接发出去'])

  for (const text of ['第一条', '第二条', '第三条']) slot.show(text)
  expect(texts(slot)).toEqual(['第三条', '第二条', '第一条'])
})

test('a failure goes when the same is tried again, or the state that it tells of is over', () => {
  const slot = useTransientNotice()
  const roomError = ref('')
  slot.follow(() => roomError.value)
  roomError.value = '进入房间失败'
  slot.attempt('复制失败，请重试')(new Error('剪贴板被占用'))
  const failed = slot.attempt('邀请没发出去，请重试')
  failed(null)
  expect(texts(slot)).toEqual(['邀请没发出去，请重试', '剪贴板被占用', '进入房间失败'])
  slot.attempt('复制失败，请重试')
  expect(texts(slot)).toEqual(['邀请没发出去，请重试', '进入房间失败'])
  slot.attempt('邀请没发出去，请重试')(new NoAnswerError())
  expect(texts(slot)).toEqual(['邀请没发出去：服务端没有及时响应，请重试', '进入房间失败'])
  roomError.value = '房间已满'
  expect(texts(slot)).toEqual(['房间已满', '邀请没发出去：服务端没有及时响应，请重试'])
  roomError.value = ''
  expect(texts(slot)).toHaveLength(1)
})

test('a repeat keeps the notice and its time starts again; another tone is a new notice', () => {
  const slot = useTransientNotice()
  slot.show('已保存', { tone: 'info' })
  vi.advanceTimersByTime(3000)
  slot.show('已保存', { tone: 'info' })
  expect(slot.current.value?.id).toBe(1)
  vi.advanceTimersByTime(3000)
  expect(slot.current.value).not.toBeNull()
  slot.show('已保存', { tone: 'success' })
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
  slot.show('已保存', { tone: 'success', ...options })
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
  slot.runAction(1)
  expect(slot.current.value?.text).toBe('已恢复')
})
