import { expect, test } from 'vitest'
import { createClipboardCodes } from './clipboard-codes'

function clipboardWith(text: string) {
  const clipboard = {
    text,
    readText: async () => clipboard.text,
    writeText: async (next: string) => void (clipboard.text = next),
  }
  return clipboard
}

const invite = '【沃斯拉PT】野球场开车了\n复制这条信息\n\n[[vsl:ab12:]]'

test.each([
  ['a room among words', invite, { kind: 'room', roomCode: 'AB12', password: '' }],
  ['a room with a password', '[[vsl:AB12CD:p_w-1]]', { kind: 'room', roomCode: 'AB12CD', password: 'p_w-1' }],
  ['a gathering', '来 [[vslg:7-42:]]', { kind: 'gathering', clubId: 7, gatheringId: 42 }],
  [
    'a room before a gathering',
    '[[vslg:7-42:]] [[vsl:ab12:]]',
    { kind: 'room', roomCode: 'AB12', password: '' },
  ],
  ['a mark that is not ours', '[[VSL:ab12:]]', null],
  ['a club that cannot be', '[[vslg:0-42:]]', null],
  ['a number too large to be an id', '[[vslg:7-999999999999999999:]]', null],
  ['a text too long to be an invite', '[[vsl:ab12:]]'.padEnd(2001), null],
  ['nothing', '', null],
])('%s', async (_case, text, code) => {
  const clipboard = clipboardWith(text)
  expect(await createClipboardCodes(clipboard).takeJoinCode()).toEqual(code)
  expect(clipboard.text).toBe(code ? '' : text)
})

test('the user’s own invite stays for others, until another text takes its place', async () => {
  const clipboard = clipboardWith('')
  const codes = createClipboardCodes(clipboard)
  await codes.copyText(invite, true)
  clipboard.text = invite.replaceAll('\n', '\r\n')
  expect(await codes.takeJoinCode()).toBeNull()
  expect(clipboard.text).not.toBe('')
  clipboard.text = '[[vsl:other1:]]'
  expect(await codes.takeJoinCode()).toMatchObject({ roomCode: 'OTHER1' })
  await codes.copyText(invite)
  expect(await codes.takeJoinCode()).toMatchObject({ roomCode: 'AB12' })
})

test('a clipboard that cannot be read holds no code', async () => {
  const clipboard = { ...clipboardWith(''), readText: () => Promise.reject(new Error('busy')) }
  expect(await createClipboardCodes(clipboard).takeJoinCode()).toBeNull()
})
