/*
 * Drives the composer through a mounted panel, with real DOM events on its text box, and reads the
 * result from the chat store, the page or the mocked calls. `type` and `key` imitate the user and
 * then wait with `pass`, so that the page is up to date before the next check. Most tests work in
 * conversation 5 and switch to 6 to see what stays behind. Cropping and the socket are replaced,
 * so no picture dialog opens and no signal leaves the test.
 */
import { describe, expect, test, vi } from 'vitest'
import type { Ref } from 'vue'
import { api } from '../../core/api'
import { socketReady, socketSend } from '../../core/socket'
import { button, ME, pass, press, showPanel, text } from '../panel/panel.fixture'
import { useChat } from '../store'

/**
 * `vi.mock` is moved above the imports, so the function its factory uses must be created by
 * `vi.hoisted`.
 */
const { crop } = vi.hoisted(() => ({ crop: vi.fn() }))
vi.mock('../../ui/crop/image-crop', () => ({ useImageCrop: () => ({ crop, cancel() {} }) }))
// The other exports of the socket module stay real. Vue is imported inside the factory, because
// the factory may run before this file's own imports are ready.
vi.mock('../../core/socket', async (original) => ({
  ...(await original<object>()),
  socketReady: (await import('vue')).ref(false),
  socketSend: vi.fn(),
}))

const box = () => document.querySelector('textarea')!
const options = () =>
  [...document.querySelectorAll('[role=option]')].map((one) =>
    (one.querySelector('.player-name') ?? one).textContent.trim(),
  )
const sent = () =>
  useChat()
    .listOf(5)
    .map(({ body, mentions }) => ({ body, mentions }))
const inRoom = (count = 4) => ({
  row: { kind: 'room' as const },
  props: {
    canMentionAll: true,
    members: Array.from({ length: count }, (_, place) => ({ user_id: place + 1 })) as never,
  },
})

async function type(words: string) {
  // This replaces the selection and puts the caret behind the new words. It fires no `input`
  // event, so the next line sends one.
  box().setRangeText(words, box().selectionStart, box().selectionEnd, 'end')
  box().dispatchEvent(new InputEvent('input', { inputType: 'insertText' }))
  await pass()
}

/** Presses a key in the text box. Returns false if the composer has prevented the key's default action. */
async function key(name: string, init: KeyboardEventInit = {}) {
  // Without `cancelable`, `preventDefault` would have no effect and the result would be true for
  // every key.
  const left = box().dispatchEvent(new KeyboardEvent('keydown', { key: name, cancelable: true, ...init }))
  await pass()
  return left
}

test('Enter sends the trimmed draft, and neither blanks nor a word that is being composed', async () => {
  await showPanel()
  await type('  ')
  await key('Enter')
  await type('hi ')
  box().dispatchEvent(new Event('compositionstart'))
  // True means that the composer has left the key to the input method.
  expect(await key('Enter')).toBe(true)
  box().dispatchEvent(new Event('compositionend'))
  // Shift+Enter keeps its default action and sends nothing. A synthetic key doesn't insert a line
  // break, so the draft is still "  hi ".
  expect([await key('Enter', { shiftKey: true }), sent()]).toEqual([true, []])
  await key('Enter')
  expect([sent(), box().value]).toEqual([[{ body: 'hi', mentions: [] }], ''])
})

test('each conversation keeps its draft', async () => {
  const panel = await showPanel({ props: { targetLabel: '阿橘' } })
  expect(box().placeholder).toBe('发送给阿橘（Enter 发送）')
  await type('没写完')
  await panel.setProps({ conversationId: 6 })
  expect(box().value).toBe('')
  await panel.setProps({ conversationId: 5 })
  expect(box().value).toBe('没写完')
})

test('who may not write any more keeps their words, and is told so', async () => {
  const panel = await showPanel({ row: { kind: 'club' } })
  await type('大家好')
  // The text box stays on the page with its words, and just the send button is disabled.
  await panel.setProps({ hideComposer: true })
  expect([box().value, button('发送')!.disabled, text()]).toEqual([
    '大家好',
    true,
    expect.stringContaining('你现在不能在这里发言'),
  ])
})

describe('mentions', () => {
  test('are picked by key, are one step for the caret, and are sent once each', async () => {
    await showPanel(inRoom())
    await type('@')
    expect(options()).toEqual(['@全体', '阿橘', 'Bo', '老陈'])
    await type('b')
    expect(options()).toEqual(['Bo'])
    await key('Tab')
    await type('@')
    await key('Enter')
    await type('@')
    for (const name of ['ArrowDown', 'ArrowDown', 'Enter']) await key(name)
    expect([box().value, sent()]).toEqual(['@Bo @全体 @Bo ', []])

    box().setSelectionRange(7, 7)
    await key('ArrowLeft')
    expect(box().selectionStart).toBe(4)
    await key('Enter')
    expect(sent()).toEqual([{ body: '<@3> <@0> <@3>', mentions: [0, 3] }])
  })

  test('hold Enter back until Escape, also when nobody is on offer', async () => {
    await showPanel()
    await type('@')
    await key('Enter')
    expect([text().includes('没有匹配的成员'), sent()]).toEqual([true, []])
    // Escape ends the query but leaves the "@" in the draft, which then goes out as plain text.
    await key('Escape')
    await key('Enter')
    expect(sent()).toEqual([{ body: '@', mentions: [] }])
  })

  test('end when the caret leaves the query, so that a pick replaces nothing else', async () => {
    await showPanel(inRoom())
    await type('来吗 @b')
    // The caret moves without an `input` event, so only `selectionchange` can tell the composer.
    // At 0 there is no "@" before the caret, and the query ends.
    box().setSelectionRange(0, 0)
    document.dispatchEvent(new Event('selectionchange'))
    await pass()
    expect(options()).toEqual([])
  })

  test('of a large room come twenty at a time', async () => {
    await showPanel(inRoom(30))
    await type('@')
    expect(options()).toHaveLength(21)
    for (let presses = 0; presses < 21; presses += 1) await key('ArrowDown')
    expect([options().length, box().getAttribute('aria-activedescendant')]).toEqual([
      30,
      expect.stringMatching(/-22$/),
    ])
  })

  test('of a club are asked for by the finished word, not by its syllables', async () => {
    vi.mocked(api.listMentionMembers).mockResolvedValue({
      items: [{ user_id: ME }, { user_id: 4 }],
      can_mention_all: true,
    })
    await showPanel({ row: { kind: 'club' } })
    await type('@')
    box().dispatchEvent(new Event('compositionstart'))
    await type('lao')
    // Even after this wait, the unfinished syllables have opened no list.
    await pass(500)
    expect(document.querySelector('[role=listbox]')).toBeNull()
    // Selects "lao" behind the "@", so that the finished word replaces it, as an input method
    // would do.
    box().setSelectionRange(1, 4)
    await type('老')
    box().dispatchEvent(new Event('compositionend'))
    await pass(200)
    expect([vi.mocked(api.listMentionMembers).mock.calls, options()]).toEqual([[[5, { q: '老' }]], ['老陈']])
  })
})

describe('a pasted picture', () => {
  // A plain object is enough, as the composer is tested here on the type and size, and the crop is
  // mocked.
  const file = (type: string, size = 1) => ({ type, size })
  async function paste(...files: unknown[]) {
    const left = box().dispatchEvent(
      Object.assign(new Event('paste', { cancelable: true }), { clipboardData: { files } }),
    )
    await pass()
    return left
  }

  test.each([
    [[file('image/png'), file('image/png')], '每次只能发送一张图片'],
    [[file('image/png', 8_388_609)], '图片不能超过 8 MiB'],
    [[file('image/gif')], '只支持静态 PNG、JPEG、WebP'],
    [[], undefined],
  ])('%j is answered with %s', async (files, refusal) => {
    await showPanel()
    // A paste without files keeps its default action, so that pasted text still gets into the box.
    expect(await paste(...files)).toBe(!refusal)
    expect([document.querySelector('[role=alert]')?.textContent, crop.mock.calls]).toEqual([refusal, []])
  })

  test('is sent after cropping and a yes, and never into another conversation', async () => {
    const cropped = new File(['x'], 'a.png')
    // The upload never finishes, so the test sees just the call that starts it.
    const upload = vi.spyOn(api, 'uploadMessageImage').mockReturnValue(new Promise(() => {}))
    crop.mockResolvedValue(cropped)
    const panel = await showPanel()
    await paste(file('image/png', 8_388_608))
    // The cropped picture belonged to conversation 5. Switching drops it, so the one upload below
    // is for 6.
    await panel.setProps({ conversationId: 6 })
    expect(button('取消')).toBeUndefined()
    await paste(file('image/webp'))
    await press('发送')
    expect([upload.mock.calls, button('取消')]).toEqual([[[6, cropped, expect.any(String)]], undefined])
  })
})

describe('typing', () => {
  test.each([
    ['room', [2, 3, 0, ME], '阿橘、Bo正在输入…', '阿橘、Bo 正在输入…'],
    ['room', [2, 3, 4], '阿橘等 3 人正在输入…', '阿橘、Bo、老陈 正在输入…'],
    ['club_service', [0, 9], '管家、值班员正在回复…', '管家、值班员 正在回复…'],
  ] as const)('in a %s by %j', async (kind, users, shown, full) => {
    vi.mocked(api.listConversationParticipants).mockResolvedValue({
      items: [{ user_id: 9, nickname: '值班员' }],
    })
    const panel = await showPanel({ row: { kind } })
    for (const user of users) useChat().applyTyping(5, user)
    await pass()
    expect([panel.get('.typing').text(), panel.get('.typing').attributes('aria-label')]).toEqual([
      shown,
      full,
    ])
  })

  test('is signalled at most every three seconds, and only over a ready socket', async ({
    onTestFinished,
  }) => {
    const ready = socketReady as Ref<boolean>
    // The mocked ref is shared by all tests in this file, so it must be set back.
    onTestFinished(() => void (ready.value = false))
    await showPanel()
    await type('a')
    ready.value = true
    // The "a" typed before the socket was ready sends nothing and starts no waiting time. The
    // first one here signals at once and the second after 3000 ms; the last two come within 2 ms
    // of that and are dropped.
    for (const pause of [0, 3000, 1, 1]) {
      await pass(pause)
      await type('a')
    }
    const signal = ['rt.conv.typing', { conversation_id: 5 }]
    expect(vi.mocked(socketSend).mock.calls).toEqual([signal, signal])
  })
})
