import { beforeEach, expect, test } from 'vitest'
import { harvestDirectories } from '../../core/directories'
import * as model from '.'
import { atSecond, ME, message, PEER, row, serviceRow, signIn } from './records.fixture'

beforeEach(() => {
  signIn()
  const club = { id: 7, name: '萤火', slug: 'glow', avatar_url: 'club.png' }
  harvestDirectories([{ user_id: PEER, nickname: '阿橘', avatar_url: 'peer.png' }, club])
})

test.each([
  [{ kind: 'direct', last_kind: 'text', last_sender_user_id: PEER }, '你好'],
  [{ last_kind: 'text', last_sender_user_id: PEER }, '阿橘：你好'],
  [{ last_kind: 'text', last_body: '<@0> 等<@2>' }, '系统：@全体 等@阿橘'],
  [{ last_kind: 'dice', last_sender_user_id: 99 }, '玩家：[掷骰子]'],
  [{ last_kind: 'checkin_result', last_sender_is_steward: true }, '管家：[签到结果]'],
  [{ last_kind: 'checkin_claim' }, '系统：[确认领取]'],
  [{ last_kind: 'text', last_sender_is_steward: true }, 'AI 管家：你好'],
  [{ last_kind: '', last_body: '' }, ''],
  [{ kind: 'direct', last_kind: 'constructor' }, model.unsupportedMessageText],
] as const)('the summary of %j is "%s"', (fields, summary) => {
  expect(model.conversationSummary(row(1, { kind: 'club', last_body: '你好', ...fields }))).toBe(summary)
})

test.each([
  [row(1), '阿橘', 'peer.png'],
  [row(1, { peer_user_id: 0 }), '私聊', ''],
  [row(1, { kind: 'club', club_id: 7 }), '俱乐部频道', 'club.png'],
  [row(1, { kind: 'room', club_id: 7, room_title: '矿洞' }), '矿洞', ''],
  [serviceRow(1, { club_name: '萤火' }), '阿橘 · 萤火管家', 'peer.png'],
  [serviceRow(1, { service_member_user_id: 99 }), '玩家 · 俱乐部管家', ''],
  [serviceRow(1, { kind: 'club_ai_consult', service_member_user_id: ME }), '俱乐部管家私聊', 'club.png'],
])('label and picture %#', (conversation, label, avatar) => {
  expect([model.conversationLabel(conversation), model.conversationAvatar(conversation)]).toEqual([
    label,
    avatar,
  ])
})

test('the list: pinned first, then by activity, which is the last message only where the field is absent', () => {
  const rows = [
    row(1, { last_activity_at: null, last_message_at: atSecond(90) }),
    row(2, { last_activity_at: atSecond(10), last_message_at: atSecond(10) }),
    row(3, { last_activity_at: atSecond(10), last_message_at: atSecond(80) }),
    row(4, { last_message_at: atSecond(50) }),
    row(5, { pinned: true, last_message_at: 'never' }),
    row(6),
    row(7),
  ]
  expect(model.sortConversations(rows).map(({ id }) => id)).toEqual([5, 4, 3, 2, 1, 6, 7])
})

test.each([
  ['the member', PEER, { sender_user_id: null }, true],
  ['the member', PEER, { sender_user_id: PEER }, false],
  ['staff', ME, { sender_user_id: PEER }, true],
  ['staff', ME, { sender_user_id: 3 }, false],
  ['staff', ME, { sender_user_id: null }, false],
  ['staff', ME, { kind: 'checkin' }, false],
  ['staff', ME, { moderation: 'shadow' }, false],
  ['staff', ME, { revoked_at: atSecond(1) }, false],
  ['nobody', null, {}, false],
])('in a service conversation, for %s (%s) %j is unread: %s', (_side, userId, fields, counts) => {
  expect(model.countsAsServiceUnread(serviceRow(1), userId, message(1, fields))).toBe(counts)
})

const nameOf = (id: number) => (id === PEER ? '阿橘' : undefined)
const eventText = (content: model.ChatMessage) => model.systemEventText(content, nameOf)

test.each([
  [model.diceValueOf, 'dice', { value: 6 }, 6],
  [model.diceValueOf, 'dice', { value: 7 }, null],
  [model.diceValueOf, 'dice', { value: 2.5 }, null],
  [model.diceValueOf, 'text', { value: 3 }, null],
  [model.inviteOf, 'invite', { room_id: 4, code: 'ABCD' }, { room_id: 4, code: 'ABCD' }],
  [model.inviteOf, 'invite', { room_id: 0, code: 'ABCD' }, null],
  [model.inviteOf, 'invite', { room_id: 4, code: '' }, null],
  [model.stickerOf, 'sticker', { pack: 'team', id: '2' }, null],
  [model.stickerOf, 'sticker', undefined, null],
  [eventText, 'system', { event: 'kick', user_id: String(PEER) }, '阿橘 被移出了房间'],
  [eventText, 'system', { event: 'join' }, '有人 上车了'],
  [eventText, 'system', { event: 'toString' }, ''],
  [model.checkinMessageText, 'checkin_greeting', { text: 3 }, ''],
  [
    model.checkinMessageText,
    'checkin_result',
    { recorded: false, monthly_count: 3, current_streak: 2 },
    '今日已签到。本月累计 3 天，已连续签到 2 天。',
  ],
])('reading payload %#', (read, kind, payload, value) => {
  expect(read(message(1, { kind, payload }))).toEqual(value)
})

test('revoking takes away a die, an invite and a picture', () => {
  const revoked_at = atSecond(9)
  const payload = { value: 3, room_id: 4, code: 'ABCD' }
  expect(model.diceValueOf(message(1, { kind: 'dice', payload, revoked_at }))).toBeNull()
  expect(model.inviteOf(message(1, { kind: 'invite', payload, revoked_at }))).toBeNull()

  const picture = { kind: 'image', image: { width: 1, height: 1 } }
  const list = [
    message(1, picture),
    message(2, { ...picture, revoked_at }),
    message(3, picture),
    message(0, picture),
  ]
  const images = model.viewableImages(list)
  const from = (seq: number, step: number) => model.neighbourImageId(images, message(seq).id, step)
  expect([from(1, 1), from(1, -1), from(3, 1), from(2, 1)]).toEqual([message(3).id, null, null, null])
})

test('mentions become labels with their places, and go back to the same tokens', () => {
  const wire = '😀<@0> 和 <@2><@99>'
  const { text, spans } = model.decodeMentions(wire, nameOf)
  expect(text).toBe('😀@全体 和 @阿橘@已退出的玩家')
  expect(spans.map(({ start, end }) => text.slice(start, end))).toEqual(['@全体', '@阿橘', '@已退出的玩家'])
  expect(model.encodeMentions(text, spans)).toBe(wire)
})
