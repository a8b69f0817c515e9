/*
 * Checks the room list as the user meets it, mostly through rendered cards and rows, and its model
 * directly where only timing or text matters. The fixture's page mounts components and runs
 * composables, `aRoom` supplies room 7 unless told otherwise, and `pass` lets time and pending
 * updates go by. Replies are held or refused at the `api` object, so each test decides when a load
 * ends.
 */
import type { RoomMember, RoomSummary } from '@vostrala/api/records/rooms'
import type { Friend } from '@vostrala/api/records/social'
import { expect, test, vi } from 'vitest'
import { h, ref } from 'vue'
import { api } from '../../../core/api'
import { cachedRef } from '../../../core/resources'
import { control, press, text } from '../../../login/as-user.fixture'
import { setActiveRoom } from '../../../seat'
import { aRoom, becomeStaff, CLUB, holdNext, pass, signIn, useTestPage } from '../../gate/rooms.fixture'
import { useRoomRealname } from '../../room-realname'
import { roomCoverStyle } from './cover-style'
import { useRoomListModel } from './room-list-model'
import RoomList from './RoomList.vue'

const page = useTestPage()
const showList = (room: Partial<RoomSummary>, props: object = {}) =>
  page.show(() => () => h(RoomList, { rooms: [aRoom(room)], ...props }))

/**
 * Four players fill the fixture's room, as the last row of the table shows.
 */
const full = { player_count: 4 }
const staffed = { club_id: CLUB }
const wrongPoints = { points_join_error: '需要 10 积分' }
const override = { joinLabelOverride: '开通并加入' }

// Several rows meet two conditions at once, to fix which one wins. A missing membership beats
// being in this very room, another active room beats wrong points, and wrong points beat a full
// room.
test.each([
  // The room, the list's props, the active room; whether the button is a link, its text in a card, its hint in a row.
  [{}, {}, 0, true, '加入', '加入'],
  [{ has_password: true }, override, 0, true, '开通并加入', '通过密码加入'],
  [
    { ...full, ...staffed, has_password: true },
    { ...override, allowJoin: false },
    0,
    true,
    '加入',
    '房间设有密码',
  ],
  [{}, { allowJoin: false }, 7, false, '加入俱乐部后可进入', '加入俱乐部后可进入'],
  [{ locked: true }, override, 7, true, '返回房间', '返回房间'],
  [wrongPoints, override, 8, false, '已在其他房间', '请先退出当前房间'],
  [{ ...wrongPoints, ...full }, override, 0, false, '积分不符', '积分不符，需要 10 积分'],
  [{ ...staffed, locked: true }, {}, 0, false, '已锁门', '房主已锁门，暂时无法加入'],
  [{ ...full, has_password: true }, override, 0, false, '已满员', '房间已满员'],
])('the join control of %o with %o while in room %i', (room, props, active, link, label, hint) => {
  // The user is staff in each row, but that only counts for rooms that carry the club's id.
  becomeStaff()
  // Zero means that the user is in no room.
  if (active) setActiveRoom({ id: active, title: '' })
  // Both layouts are shown side by side. The card comes first in the document, and the
  // destructuring below relies on that.
  showList(room, props)
  showList(room, { ...props, layout: 'list' })
  const [card, row] = document.querySelectorAll<HTMLElement>('.join')
  expect([card!.textContent, row!.getAttribute('aria-label')]).toEqual([label, hint])
  for (const button of [card!, row!])
    expect([button.getAttribute('href'), button.hasAttribute('disabled')]).toEqual(
      link ? ['/room/7', false] : [null, true],
    )
})

test('without a verified name joining asks for it first', async () => {
  signIn({ realname_verified: false })
  showList({})
  // The path stays at `/`, so the button has opened the question instead of the room.
  await press('加入')
  expect([useRoomRealname().roomRealnameOpen.value, page.router.currentRoute.value.path]).toEqual([true, '/'])
})

test('a card without its action keeps its marks; a bound of 0 is a range', () => {
  // Zero is falsy, so a plain truth test of `min_points` would lose the text about the range.
  showList({ has_password: true, locked: true, min_points: 0 }, { showJoinAction: false })
  expect([...document.querySelectorAll('.entry > *')].map((mark) => mark.getAttribute('aria-label'))).toEqual(
    ['通过密码加入', '房主已锁门，暂时无法加入'],
  )
  expect(text()).toContain('0 分及以上可加入')
})

/**
 * The experience doubles as the user id, so 600 is both the points of 多 and the id that the
 * friend's remark refers to.
 */
const member = (nickname: string, game_exp: number) =>
  ({ user_id: game_exp, nickname, game_exp, honor_medals: [] }) as unknown as RoomMember
/**
 * The member with less experience comes first, so the order in the page proves the sorting.
 */
const withMembers = () => aRoom({ members: [member('少', 60), member('多', 600)] })
const medals = () => document.querySelector<HTMLElement>('[aria-controls="room-members-7"]')!
const pressMedals = () => (medals().click(), pass())

test('the member page loads once, takes the focus and gives it back at Escape', async () => {
  cachedRef('friends', []).value = [{ user_id: 600, remark: '队长' } as Friend]
  const load = vi.spyOn(api, 'getRoom')
  // The held reply keeps the page in its loading state through closing and reopening.
  const reply = holdNext(load)
  showList({})
  await pressMedals()
  expect([text().includes('加载中…'), document.activeElement]).toEqual([true, control('返回房间卡片')])
  const heard = vi.fn()
  // This listener sits outside the page. It must hear nothing, because Escape is meant to close
  // the member page alone.
  document.body.addEventListener('keydown', heard, { once: true })
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await pass()
  expect([heard.mock.calls, document.activeElement]).toEqual([[], medals()])

  // The first request is still pending here, so the reopened page waits for it instead of sending
  // another.
  await pressMedals()
  reply.resolve(withMembers())
  await pass()
  expect(load).toHaveBeenCalledOnce()
  // 队长 is the friend's remark and replaces the nickname 多. The `s` flag lets the dots match line
  // breaks too.
  expect(text()).toMatch(/队长.*暂无普通头衔 · 10 积分.*少/s)
})

test('no other room moves under a pointer that aims at one, and what the user asks for comes at once', async () => {
  const props = ref({ asked: 'all', rooms: [aRoom({ title: '甲' }), aRoom({ id: 8, title: '乙' })] })
  page.show(() => () => h(RoomList, props.value))
  const titles = () =>
    [...document.querySelectorAll('article')].map((room) => room.getAttribute('aria-label'))
  async function list(asked: string, ...rooms: [id: number, title: string][]) {
    props.value = { asked, rooms: rooms.map(([id, title]) => aRoom({ id, title })) }
    await pass()
    return titles()
  }
  const point = (at: string) =>
    document.querySelector(at)!.dispatchEvent(new Event('pointermove', { bubbles: true }))
  // The event bubbles from a join button, so the list now counts the pointer as aiming.
  point('.join')
  // 甲 is gone from the new list but keeps its place, 乙 takes its new title where it stands, and 丙
  // is added at the end although it was listed first.
  expect(await list('all', [9, '丙'], [8, '乙二'])).toEqual(['甲', '乙二', '丙'])
  // Another `asked` value overrides the aim, so 甲 disappears at once.
  expect(await list('乙', [8, '乙二'])).toEqual(['乙二'])
  expect(await list('乙', [9, '丙'], [8, '乙二'])).toEqual(['乙二', '丙'])
  // After five seconds without a movement the aim ends, and the list takes its real order.
  await pass(5000)
  expect(titles()).toEqual(['丙', '乙二'])
  // An article isn't inside a link or button, so this movement ends the aim and the next list is
  // shown unchanged.
  point('article')
  expect(await list('乙', [8, '乙二'])).toEqual(['乙二'])
})

test('open pages of listed rooms are refreshed, and a failure lasts until the next success', async () => {
  const load = vi.spyOn(api, 'getRoom').mockResolvedValue(withMembers())
  const rooms = ref([aRoom(), aRoom({ id: 8 })])
  const model = page.run(() => useRoomListModel(() => rooms.value))
  // The first request is sent within this call, so the rejection queued below hits the first poll
  // and not this load.
  model.toggleMembers(rooms.value[0]!)
  // A rejected string carries no message of its own, which brings out the fallback text.
  load.mockRejectedValueOnce('nothing to say')
  await pass(30_000)
  expect(model.memberError[7]).toBe('成员加载失败')
  await pass(30_000)
  expect(model.memberError[7]).toBe('')
  // Room 7 is still expanded but no longer listed, so the third poll adds no call. Room 8 was
  // never opened and adds none either.
  rooms.value.shift()
  await pass(30_000)
  expect(load.mock.calls).toEqual([[7], [7], [7]])
})

// The rows sit at the limits: 1439 minutes are 23 full hours, one more makes a day, and a creation
// time in the future still reads as just now.
test.each([
  [-5, '刚刚'],
  [59, '59 分钟前'],
  [1439, '23 小时前'],
  [1440, '1 天前'],
])('a room of %i minutes was created %s', (minutes, said) => {
  const { createdAgo } = page.run(() => useRoomListModel(() => []))
  expect(createdAgo(new Date(Date.now() - minutes * 60_000).toISOString())).toBe(said)
})

// The character code of `a` is 97, and 97 % 5 is 2, which picks the third pair of colours. The
// quotes in the address come out escaped, so they stay inside the CSS string.
test('a game keeps its colours, and its cover’s address can’t leave the quotes', () => {
  expect(roomCoverStyle('a', 'x"),url("y')).toEqual({
    '--room-from': '#d97706',
    '--room-to': '#342311',
    '--room-cover': 'url("x\\"),url(\\"y")',
  })
  expect(roomCoverStyle('', '')['--room-cover']).toBe('none')
})
