import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { button, message, pass, press, receive, showPanel } from './panel.fixture'

const ROW = 50
const VIEW = 400
const rows = () => document.querySelectorAll<HTMLElement>('[data-key]')
const stream = () => document.querySelector<HTMLElement>('.stream')!
/** How many px the last row is taller than the others. */
let grown = 0
const end = () => Math.max(0, rows().length * ROW + grown - VIEW)
/** How far below the top of the view the message stands. */
const placeOf = (seq: number) =>
  document.querySelector<HTMLElement>(`[data-key="${100 + seq}"]`)!.offsetTop - stream().scrollTop

// The test environment has no layout. Here all rows have the same height, and `scrollTop` is limited as in a browser.
beforeEach(() => {
  let top = 0
  grown = 0
  const properties: PropertyDescriptorMap = {
    offsetTop: {
      get(this: HTMLElement) {
        return [...this.parentElement!.children].indexOf(this) * ROW
      },
    },
    offsetHeight: { get: () => ROW },
    clientHeight: { get: () => VIEW },
    scrollHeight: { get: () => end() + VIEW },
    scrollTop: { get: () => (top = Math.min(top, end())), set: (next) => (top = Math.min(next, end())) },
  }
  for (const [name, property] of Object.entries(properties))
    Object.defineProperty(HTMLElement.prototype, name, { ...property, configurable: true })
})

async function open(total: number) {
  vi.mocked(api.listMessages).mockImplementation(async (_id, { before_seq = total + 1, after_seq } = {}) => {
    const first = after_seq ? after_seq + 1 : Math.max(1, before_seq - 50)
    const length = Math.min(50, before_seq - first)
    return { items: Array.from({ length }, (_, place) => message(first + place)), last_seq: total }
  })
  // The rows are drawn without content: no test here reads it, and hundreds of full rows are slow to draw.
  return showPanel({ global: { stubs: { MessageRow: true } } })
}

async function scroll(top: number) {
  stream().scrollTop = top
  stream().dispatchEvent(new Event('scroll'))
  await pass()
  // If the panel has changed `scrollTop`, a browser sends the event again.
  stream().dispatchEvent(new Event('scroll'))
  await pass()
}

test.each([
  [80, 0],
  [81, 81 + ROW],
])('a reader %i px from the end is %i px from it after a new message', async (before, after) => {
  await open(50)
  await scroll(end() - before)
  await receive(message(51))
  expect(end() - stream().scrollTop).toBe(after)
})

test('a reader at the end stays there when the last row shrinks and grows before the next frame', async () => {
  await open(50)
  grown = -30
  const cutShort = stream().scrollTop
  grown = 200
  await scroll(cutShort)
  expect(stream().scrollTop).toBe(end())
})

test.each(['selectionchange', 'copy', 'blur', 'click'])(
  'what the reader selects stays in place, and the latest comes into view at the %s after it',
  async (end) => {
    await open(50)
    getSelection()!.selectAllChildren(stream())
    document.dispatchEvent(new Event('selectionchange'))
    await receive(message(51))
    expect([placeOf(50), !!button('回到最新')]).toEqual([VIEW - ROW, true])
    if (end === 'selectionchange') getSelection()!.removeAllRanges()
    const target = end === 'blur' ? window : document
    target.dispatchEvent(new Event(end, { bubbles: true }))
    await receive(message(52))
    expect([placeOf(52), button('回到最新')]).toEqual([VIEW - ROW, undefined])
  },
)

test('a button that the reader points at stays in place, as does the next one on the way to it', async () => {
  await open(50)
  const aimed = stream().appendChild(document.createElement('button'))
  aimed.className = 'app-button'
  // The test environment has no pointer, so `:hover` would never match.
  vi.spyOn(aimed, 'matches').mockReturnValue(true)
  aimed.dispatchEvent(new Event('pointermove', { bubbles: true }))
  await receive(message(51))
  expect([placeOf(50), !!button('回到最新')]).toEqual([VIEW - ROW, true])
  stream().dispatchEvent(new MouseEvent('pointermove', { clientX: 50 }))
  await pass(900)
  expect(placeOf(50)).toBe(VIEW - ROW)
  stream().dispatchEvent(new MouseEvent('pointermove', { clientX: 51 }))
  await pass(100)
  expect([placeOf(51), button('回到最新')]).toEqual([VIEW - ROW, undefined])
})

test.each(['click', 'rest'])(
  'the small button 撤回 holds the stream too, but only until the %s',
  async (release) => {
    await open(50)
    await scroll(end() - 60)
    const aimed = stream().appendChild(document.createElement('button'))
    aimed.className = 'action'
    vi.spyOn(aimed, 'matches').mockReturnValue(true)
    aimed.dispatchEvent(new Event('pointermove', { bubbles: true }))
    await receive(message(51))
    expect(placeOf(50)).toBe(VIEW - ROW + 60)
    if (release === 'click') aimed.click()
    else await pass(5000)
    await receive(message(52))
    expect(placeOf(52)).toBe(VIEW - ROW)
  },
)

test('a message that is taken back while words are selected leaves no way back to where the reader is', async () => {
  await open(50)
  getSelection()!.selectAllChildren(stream())
  document.dispatchEvent(new Event('selectionchange'))
  await receive(message(50, { revoked_at: '2026-01-01' }))
  getSelection()!.removeAllRanges()
  document.dispatchEvent(new Event('selectionchange'))
  await pass()
  expect(button('回到最新')).toBeUndefined()
})

test('"回到最新" comes on the way down, for those who had left the last five messages', async () => {
  await open(50)
  const shownAfter = async (distance: number) => {
    await scroll(end() - distance)
    return Boolean(button('回到最新'))
  }
  const seen = []
  for (const distance of [249, 200, 250, 240, 245, 5, 4]) seen.push(await shownAfter(distance))
  expect(seen).toEqual([false, false, false, true, false, true, false])
})

test('pages come in at both ends without moving what is read, and the way back loads the latest', async () => {
  await open(600)
  for (let oldest = 551; oldest > 101; oldest -= 50) {
    await scroll(30)
    expect([placeOf(oldest), button('回到最新')]).toEqual([-30, undefined])
  }
  expect(rows()).toHaveLength(400)

  await scroll(end() - 20)
  expect([placeOf(500), placeOf(550)]).toEqual([VIEW - ROW + 20, VIEW + 49 * ROW + 20])

  await press('回到最新')
  expect([placeOf(600), button('回到最新')]).toEqual([VIEW - ROW, undefined])
})

test('a conversation that is held opens at its end before the server has answered', async () => {
  const panel = await open(50)
  await scroll(500)
  vi.mocked(api.listMessages).mockReturnValue(new Promise(() => {}))
  await panel.setProps({ conversationId: 6 })
  await panel.setProps({ conversationId: 5 })
  await pass()
  expect(stream().scrollTop).toBe(end())
})
