/*
 * Turns two short tables into the game catalog and the sticker packs. A game's slug yields the
 * names of its pictures and programs, while its name doubles as its code. The tags stay out of the
 * catalog records and are exported separately.
 */
import type { CatalogGame, StickerPack } from '@vostrala/api/records/catalog'
import { pictureUrl } from '../pictures/draw'

interface GameSeed {
  /** The name is also the game's code, because several views show the code to the user. */
  name: string
  /** Part of the names of the game's programs and pictures. */
  slug: string
  summary: string
  steam: number | null
  /**
   * Decides both `launch_mac` and whether a Mac process is listed.
   */
  mac: boolean
  tags: string[]
}

const seeds: GameSeed[] = [
  {
    name: '方块纪元',
    slug: 'blocks',
    summary: '挖矿、造城、下矿洞，一个存档玩三年。',
    steam: null,
    mac: true,
    tags: ['生存', '红石', '建筑', '模组', '萌新友好'],
  },
  {
    name: '群岛争霸',
    slug: 'isles',
    summary: '回合制海岛文明，一局一通宵。',
    steam: 731_180,
    mac: true,
    tags: ['长局', '短局', '禁开图', '语音必开'],
  },
  {
    name: '末日车队',
    slug: 'convoy',
    summary: '四人护送卡车穿过废土。',
    steam: 918_240,
    mac: false,
    tags: ['噩梦难度', '速通', '剧情', '缺医生'],
  },
  {
    name: '像素地牢',
    slug: 'dungeon',
    summary: '掉进地牢，捡到什么用什么。',
    steam: 604_410,
    mac: true,
    tags: ['无尽', '赛季', '带新人'],
  },
  {
    name: '星港殖民',
    slug: 'colony',
    summary: '在小行星上种土豆，也在小行星上修铁路。',
    steam: 1_120_730,
    mac: false,
    tags: ['沙盒', '产线党', '养老'],
  },
  {
    name: '山海牌局',
    slug: 'tiles',
    summary: '神兽麻将，局域网里才有灵魂。',
    steam: null,
    mac: true,
    tags: ['四缺一', '东风场', '不赌豆'],
  },
]

/**
 * Keyed by the game's name, which is also its code, so a code from the catalog finds the tags
 * directly.
 */
export const gameTags = Object.fromEntries(seeds.map((seed) => [seed.name, seed.tags]))

/**
 * The slug `isles` gives the process `isles.exe` on Windows and `isles` on a Mac. For `convoy`,
 * which has no Mac version, `process_mac` is an empty list.
 */
export function seedGames(): CatalogGame[] {
  return seeds.map(({ name, slug, summary, steam, mac }) => ({
    code: name,
    name,
    summary,
    cover_url: pictureUrl('cover', slug),
    logo_url: pictureUrl('logo', slug),
    launch_win: true,
    launch_mac: mac,
    steam_app_id: steam,
    process_win: [`${slug}.exe`],
    process_mac: mac ? [slug] : [],
  }))
}

/**
 * The position of a word sets the id and the picture of its sticker. Add new words at the end,
 * because one in the middle would shift the pictures of all words after it.
 */
const stickerWords = {
  daily: ['你好', '收到', '笑哭', '无语', '晚安', '加油', '哼', '在路上'],
  team: ['上车', '等我', '带飞', '快跑', '奶我', '好球', '再来一把', '网卡了'],
}

/**
 * Ids start at 1 in each pack, so a sticker is identified only by pack and id together. The third
 * word of `daily` gets id 3 and the picture `daily-3`, and the first picture is also the cover.
 */
export function seedStickers(): StickerPack[] {
  const pack = (code: keyof typeof stickerWords, name: string): StickerPack => ({
    code,
    name,
    cover_url: pictureUrl('sticker', `${code}-1`),
    stickers: stickerWords[code].map((keyword, index) => ({
      id: index + 1,
      url: pictureUrl('sticker', `${code}-${index + 1}`),
      keyword,
    })),
  })
  return [pack('daily', '日常脸'), pack('team', '开黑脸')]
}
