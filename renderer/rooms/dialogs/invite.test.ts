import type { Conversation } from '@vostrala/api/records/chat'
import type { RoomDetail } from '@vostrala/api/records/rooms'
import type { ClubMembership } from '@vostrala/api/records/session'
import type { Friend } from '@vostrala/api/records/social'
import { beforeEach, expect, test, vi } from 'vitest'
import { useChat } from '../../chat'
import { api } from '../../core/api'
import { accountKey, queryCache, useAccount } from '../../core/data'
import { useClubs } from '../../core/directories'
import { NoAnswerError } from '../../core/request'
import { control, press, settle, text } from '../../login/as-user.fixture'
import { cachedFriends } from '../../people/cached-friends'
import { find, pending, show, texts, useSignedInPage } from '../widgets/shown.fixture'
import InviteDialog from './InviteDialog.vue'

useSignedInPage()
beforeEach(() => {
  cachedFriends.value = [...'ABCDEFGHIJK'].map(
    (remark, index) => ({ user_id: 101 + index, remark }) as Friend,
  )
  useClubs().upsertMany([1, 2, 3, 4].map((id) => ({ id, slug: `club-${id}`, name: `俱乐部${id}` })))
  useAccount().myClubs = [
    { club_id: 1, subscribed: true },
    { club_id: 2, subscribed: true },
    { club_id: 3, subscribed: false },
    { club_id: 4, subscribed: true, banned_at: '2024-01-01' },
  ] as ClubMembership[]
})

const entered = {
  id: 5,
  code: 'ABC234',
  title: '熟人局',
  game: '方块纪元',
  club_id: null,
  host_entered_at: '2024-01-01',
}
const open = (room: Partial<RoomDetail> = {}) =>
  show(InviteDialog, { room: { ...entered, ...room }, password: '8888' })

async function pick(...names: string[]) {
  const rows = [...document.querySelectorAll<HTMLElement>('.invite-target .name')]
  for (const name of names) rows.find((row) => row.textContent?.trim() === name)!.click()
  await settle()
}

test.each([
  [null, ['俱乐部1', '俱乐部2']],
  [2, ['俱乐部2']],
  [4, []],
])('a room of club %s offers the channels %j', (club_id, offered) => {
  open({ club_id })
  expect(texts('[aria-label=俱乐部频道] .name')).toEqual(offered)
})

test('a club that the page hasn’t met is looked up', () => {
  const lookUp = vi.spyOn(api, 'getClubDetail').mockRejectedValue(new Error('offline'))
  useAccount().myClubs.push({ club_id: 9, subscribed: true } as ClubMembership)
  open()
  expect(lookUp.mock.calls).toEqual([[9]])
})

test('nobody is told that they have no friends before the server has said so', async () => {
  queryCache().remove(queryCache().get(accountKey('friends'))!)
  const first = pending<Friend[]>()
  vi.spyOn(api, 'listFriends').mockReturnValueOnce(first.promise).mockResolvedValue([])
  const said = async () => (await settle(), texts('.app-placeholder p'))
  open()
  expect(await said()).toEqual(['加载中…'])
  first.reject(new TypeError('Failed to fetch'))
  expect(await said()).toEqual(['加载失败，请重试'])
  await press('重试')
  expect(await said()).toEqual(['还没有好友，先去加一个'])
})

test('the search finds friends in either case', async () => {
  open()
  const search = find<HTMLInputElement>('input')!
  search.value = ' b '
  search.dispatchEvent(new Event('input'))
  await settle()
  expect(texts('[aria-label=好友] .name')).toEqual(['B'])
})

test('friends and clubs count together towards the limit', async () => {
  open()
  await pick(...'ABCDEFGHIJ', '俱乐部1')
  expect([texts('.count'), control('发送邀请').disabled]).toEqual([['一次最多 10 个'], true])
  await pick('A')
  expect([texts('.count'), control('发送邀请').disabled]).toEqual([['已选 10 个'], false])
})

test('a second press sends only what failed, and a failed request keeps the picks', async () => {
  const invite = vi
    .spyOn(api, 'inviteToRoom')
    .mockResolvedValueOnce({
      sent: [{ target: 'user', id: 102 }],
      failed: [
        { target: 'user', id: 101, reason: '对方不接收邀请' },
        { target: 'club', id: 1 },
      ],
    })
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
  open()
  await pick('B', 'A', '俱乐部1')
  await press('发送邀请')
  expect(texts('[role=status] p')).toEqual(['已发出 1 个邀请', 'A：对方不接收邀请', '俱乐部1：没发出去'])
  await press('发送邀请')
  expect(invite.mock.calls.flat()).toEqual([
    { roomId: 5, userIds: [102, 101], clubIds: [1] },
    { roomId: 5, userIds: [101], clubIds: [1] },
  ])
  expect([texts('[role=alert]'), texts('.count')]).toEqual([['邀请没发出去，请重试'], ['已选 2 个']])
})

test('invitations that arrived although the answer got lost are not sent again', async () => {
  vi.stubGlobal('vostrala', { chatCache: { set: async () => {} } })
  const chat = useChat()
  chat.putConversation({ id: 70, kind: 'club', club_id: 1, last_seq: 3 } as Conversation)
  const look = vi.spyOn(chat, 'expectMessage').mockReturnValue(async () => true)
  vi.spyOn(api, 'inviteToRoom').mockRejectedValue(new NoAnswerError())
  open()
  await pick('A', '俱乐部1')
  await press('发送邀请')
  expect(look.mock.calls).toEqual([[70, 'invite']])
  expect([texts('[role=status] p'), texts('[role=alert]')]).toEqual([['已发出 2 个邀请'], []])
})

test('a room that is being prepared can be shared by its text only', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const copyText = vi.fn(async () => {})
  vi.stubGlobal('vostrala', { app: { copyText } })
  open({ host_entered_at: undefined, club_invite_template: '来玩{游戏}：{链接}' })
  await pick('A')
  expect(control('发送邀请').disabled).toBe(true)

  control('复制邀请文本').click()
  await vi.advanceTimersByTimeAsync(1500)
  expect(copyText).toHaveBeenCalledWith(
    expect.stringMatching(/^来玩方块纪元：https:\S+\/join\/ABC234\n\[\[vsl:ABC234:8888]]$/),
    true,
  )
  control('已复制').click()
  await vi.advanceTimersByTimeAsync(1999)
  expect(text()).toContain('已复制')
  await vi.advanceTimersByTimeAsync(1)
  expect(text()).toContain('复制邀请文本')
})
