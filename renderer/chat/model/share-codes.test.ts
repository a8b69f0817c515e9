import { expect, test } from 'vitest'
import {
  buildGatheringInviteText,
  buildRoomInviteText,
  normalizeRoomCode,
  parseBoardingCode,
} from './share-codes'

test.each([
  [' ab12 ', 'AB12'],
  ['abc', null],
  ['ab-12', null],
  [1234, null],
])('the room code of %j is %s', (value, code) => expect(normalizeRoomCode(value)).toBe(code))

test.each([
  ['快来 [[vsl:ab12:p_w-1]] [[vsl:CD34:]]', { roomCode: 'AB12', password: 'p_w-1' }],
  ['[[vsl:AB12:]]'.padEnd(2000), { roomCode: 'AB12', password: '' }],
  ['[[vsl:AB12:]]'.padEnd(2001), null],
  [`[[vsl:AB12:${'p'.repeat(33)}]]`, null],
  [undefined, null],
])('boarding code %#', (text, code) => expect(parseBoardingCode(text)).toEqual(code))

const room = {
  club: '萤火',
  title: '矿洞',
  game: '方块',
  roomCode: 'AB12',
  siteUrl: 'https://x/j',
  password: 'pw',
}

test.each([
  [
    { template: ' \n' },
    '【沃斯拉】萤火开车了，房名：矿洞。\n复制这条信息，打开【沃斯拉】客户端即可上车。https://x/j\n\n[[vsl:AB12:pw]]',
  ],
  [{ template: ' {游戏}{房间号}{别的}{a b}' }, ' 方块AB12{别的}{a b}\n[[vsl:AB12:pw]]'],
  [{ template: '{上车码}', password: 'p w' }, '[[vsl:AB12:]]'],
  [{ template: '{上车码}a{链接}b {链接}' }, '[[vsl:AB12:pw]]a https://x/j b https://x/j'],
  [{ template: '{上车码}a{链接}b', siteUrl: '' }, '[[vsl:AB12:pw]]ab'],
  [{ template: '{房名}{上车码}', title: '$& {游戏}' }, '$& {游戏}[[vsl:AB12:pw]]'],
])('the invite text with %j', (fields, text) =>
  expect(buildRoomInviteText({ ...room, ...fields })).toBe(text),
)

test('the invite text of a gathering', () => {
  const names = { club: '萤火', playstyle: '生存', intensity: '休闲', game: '方块', when: '1月2日 20:00' }
  expect(buildGatheringInviteText({ ...names, joined: 2, maxPlayers: 6, clubId: 7, gatheringId: 9 })).toBe(
    '【沃斯拉】萤火组了个局：「生存 · 休闲」（方块），1月2日 20:00 开始，已有 2/6 人报名。\n复制这条信息，打开【沃斯拉】客户端即可报名。\n\n[[vslg:7-9:]]',
  )
})
