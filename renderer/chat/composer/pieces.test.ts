import { ApiError } from '@vostrala/api/error'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { api } from '../../core/api'
import { refreshActiveRoom } from '../../seat'
import { useDiceRoller } from './dice-roller'
import { useMentionSearch } from './mention-search'
import { isSendShortcut } from './preferences'
import { placeStickerPanel } from './sticker-placement'

vi.mock('../../core/api', () => ({ api: { rollDice: vi.fn() } }))
vi.mock('../../seat', async (original) => ({ ...(await original<object>()), refreshActiveRoom: vi.fn() }))

let scope = effectScope()
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  scope.stop()
  scope = effectScope()
  vi.useRealTimers()
  vi.resetAllMocks()
  vi.restoreAllMocks()
})

test.each([
  ['enter', 'Windows', {}, true],
  ['enter', 'Windows', { shiftKey: true }, false],
  ['enter', 'Windows', { ctrlKey: true }, false],
  ['enter', 'Windows', { isComposing: true }, false],
  ['enter', 'Macintosh', { keyCode: 229 }, false],
  ['mod-enter', 'Windows', { ctrlKey: true }, true],
  ['mod-enter', 'Windows', { metaKey: true }, false],
  ['mod-enter', 'Macintosh', { metaKey: true }, true],
  ['mod-enter', 'Macintosh', { metaKey: true, ctrlKey: true }, false],
  ['mod-enter', 'Macintosh', {}, false],
] as const)('with "%s" on %s, Enter with %j sends: %s', (preference, system, key, sends) => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(system)
  expect(Boolean(isSendShortcut({ key: 'Enter', ...key } as KeyboardEvent, preference))).toBe(sends)
})

test('preferences are stored at once, and a stored value that is none reads as the default', async () => {
  localStorage.setItem('vostrala.chat.sendShortcut', 'mod-enter')
  localStorage.setItem('vostrala.chat.myMessageSide', 'middle')
  vi.resetModules()
  const { sendShortcut, myMessageSide } = await import('./preferences')
  expect([sendShortcut.value, myMessageSide.value]).toEqual(['mod-enter', 'right'])
  myMessageSide.value = 'left'
  expect(localStorage.getItem('vostrala.chat.myMessageSide')).toBe('left')
})

test.each([
  ['above its button', 600, 1000, 700, { width: 380, left: 520, top: 272 }],
  ['inside a narrow window', 600, 300, 700, { width: 284, left: 8 }],
  ['below a button near the top', 40, 1000, 700, { top: 78, maxHeight: 614 }],
  ['above with equal room', 135, 1000, 300, { top: 8, maxHeight: 119 }],
])('the sticker panel opens %s', (_case, top, width, height, box) => {
  const anchor = { top, bottom: top + 30, right: width - 100 }
  expect(placeStickerPanel(anchor, { width, height }, 320)).toMatchObject(box)
})

describe('the dice', () => {
  const refusal = (status: number) =>
    Object.assign(Object.create(ApiError.prototype), { status, message: '不行' })

  test.each([
    ['a roll', null],
    ['too many rolls', refusal(429)],
  ])('rest for two seconds after %s, without a word', async (_case, failure) => {
    vi.mocked(api.rollDice).mockImplementation(() =>
      failure ? Promise.reject(failure) : Promise.resolve({} as never),
    )
    const { roll, disabled, error } = scope.run(() =>
      useDiceRoller(
        () => 3,
        () => async () => false,
      ),
    )!
    await Promise.all([roll(), roll()])
    await vi.advanceTimersByTimeAsync(1999)
    await roll()
    expect([vi.mocked(api.rollDice).mock.calls, error.value]).toEqual([[[3]], ''])
    await vi.advanceTimersByTimeAsync(1)
    expect(disabled.value).toBe(false)
  })

  test('say why a room refused them, have the seat checked, and forget it in the next room', async () => {
    vi.mocked(api.rollDice).mockRejectedValue(refusal(403))
    const room = ref(3)
    const { roll, disabled, error } = scope.run(() =>
      useDiceRoller(
        () => room.value,
        () => async () => false,
      ),
    )!
    await roll()
    expect([error.value, disabled.value]).toEqual(['不行', false])
    expect(refreshActiveRoom).toHaveBeenCalledWith(3)
    room.value = 4
    await vi.advanceTimersByTimeAsync(0)
    expect(error.value).toBe('')
  })
})

describe('the search for members', () => {
  const page = (from: number, count: number, next_cursor = 0) => ({
    items: Array.from({ length: count }, (_, place) => ({ user_id: from + place })),
    can_mention_all: true,
    next_cursor,
  })
  function start() {
    const query = ref<string | null>('a')
    const ask = vi.fn()
    const options = () => ({ conversationId: 5, userId: 1, enabled: true })
    return { query, ask, search: scope.run(() => useMentionSearch(options, query, ask))! }
  }

  test('waits for a pause in typing, and drops the answer to an older query', async () => {
    const { query, ask, search } = start()
    let answerOld!: (answer: unknown) => void
    ask.mockReturnValueOnce(new Promise((resolve) => (answerOld = resolve))).mockResolvedValue(page(50, 1))
    await vi.advanceTimersByTimeAsync(199)
    query.value = 'ab'
    await vi.advanceTimersByTimeAsync(200)
    query.value = 'abc'
    await vi.advanceTimersByTimeAsync(200)
    answerOld(page(1, 3))
    await vi.advanceTimersByTimeAsync(0)
    expect(ask.mock.calls.map(([, { q }]) => q)).toEqual(['ab', 'abc'])
    expect(search.members.value).toEqual([{ user_id: 50 }])
  })

  test('pages on, retries from where it failed, and ends at a cursor that doesn’t advance', async () => {
    const { ask, search } = start()
    ask
      .mockResolvedValueOnce(page(1, 30, 20))
      .mockRejectedValueOnce(new Error())
      .mockResolvedValue(page(20, 3, 20))
    await vi.advanceTimersByTimeAsync(200)
    expect(search.members.value).toHaveLength(20)
    search.loadMore()
    search.loadMore()
    await vi.advanceTimersByTimeAsync(0)
    expect(search.failed.value).toBe(true)
    search.loadMore()
    await vi.advanceTimersByTimeAsync(0)
    expect(ask.mock.calls.map(([, { after }]) => after)).toEqual([undefined, 20, 20])
    expect([search.members.value.length, search.hasMore.value, search.failed.value]).toEqual([
      22,
      false,
      false,
    ])
  })
})
