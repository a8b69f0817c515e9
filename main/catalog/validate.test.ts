import { expect, test } from 'vitest'
import { validateCatalog } from './validate'

const game = {
  code: 'isles',
  name: '群岛争霸',
  cover_url: '',
  logo_url: '',
  summary: '',
  launch_win: true,
  launch_mac: false,
  steam_app_id: 730,
  process_win: ['isles.exe'],
}
const sticker = { id: 1, url: 'https://cdn.test/1.png', keyword: '你好' }
const pack = { code: 'daily', name: '日常脸', cover_url: '', stickers: [sticker] }
const whole = { gamesVersion: 'g1', games: [game], stickersVersion: 's1', stickerPacks: [pack] }

test.each([
  ['everything in order', {}, {}],
  ['a game that is on no Steam', { games: [{ ...game, steam_app_id: null }] }, {}],
  [
    'a text for a number',
    { games: [game, { ...game, steam_app_id: '730' }] },
    { gamesVersion: null, games: [game] },
  ],
  ['a flag that is none', { games: [{ ...game, launch_mac: 1 }] }, { gamesVersion: null, games: [] }],
  ['no games', { games: undefined }, { gamesVersion: null, games: [] }],
  ['a version that is none', { gamesVersion: 5 }, { gamesVersion: null }],
  [
    'a pack without stickers',
    { stickerPacks: [{ ...pack, stickers: null }] },
    { stickersVersion: null, stickerPacks: [{ ...pack, stickers: [] }] },
  ],
  [
    'a broken sticker',
    { stickerPacks: [{ ...pack, stickers: [sticker, { ...sticker, keyword: null }] }] },
    { stickersVersion: null, stickerPacks: [pack] },
  ],
  [
    'a pack without a name',
    { stickerPacks: [pack, { code: 'x' }] },
    { stickersVersion: null, stickerPacks: [pack] },
  ],
])('%s', (_case, given, kept) => {
  expect(validateCatalog({ ...whole, ...given })).toEqual({ ...whole, ...given, ...kept })
})
