import { pictureUrl } from '../pictures/draw'
import { gameTags } from './games'

export interface Medal {
  id: number
  kind: 'exp' | 'honor'
  game: string
  name: string
  description: string
  icon_url: string
  color: string
  rarity: 'common' | 'rare' | 'epic' | 'legendary'
  exp_required: number
  sort_order: number
}

const ladder = [
  { name: '新面孔', exp: 60, rarity: 'common', color: '' },
  { name: '常客', exp: 1_200, rarity: 'rare', color: '#2f86d6' },
  { name: '老炮', exp: 6_000, rarity: 'epic', color: '#a879f0' },
  { name: '活地图', exp: 18_000, rarity: 'legendary', color: '#d99a2b' },
] as const

/** An icon without a colour of its own. It takes the colour of the text. */
const stencil = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><path d="M12 1l3 8 8 3-8 3-3 8-3-8-8-3 8-3z"/></svg>')}`

type Honor = Pick<Medal, 'name' | 'description' | 'rarity' | 'color'> &
  Partial<Pick<Medal, 'game' | 'icon_url'>>

const honors: Honor[] = [
  { name: '开荒元老', description: '内测时就在车上', rarity: 'legendary', color: '#c2410c' },
  { name: '周赛冠军', description: '拿过一次周赛第一，奖励 600 经验', rarity: 'epic', color: '#d99a2b' },
  { name: '热心群友', description: '帮十位新人修好了网络', rarity: 'rare', color: '#0f9f79' },
  { name: '铁打的夜猫', description: '连续七天凌晨三点还在房里', rarity: 'common', color: '' },
  {
    name: '极光观测员',
    description: '冬季赛季限定，赛季结束后收回',
    rarity: 'epic',
    color: '#bbdefb',
    icon_url: stencil,
  },
  {
    name: '群岛夜航联赛·全程零失误领航员',
    description: '联赛纪念徽章',
    rarity: 'legendary',
    color: '#e0527a',
    game: '群岛争霸',
  },
  // This game is no longer in the catalogue, but players who have earned the title keep it.
  {
    name: '旧港守门员',
    description: '老游戏停运前的最后一局',
    rarity: 'rare',
    color: '#5b8def',
    game: '旧港足球',
  },
]

/** Every title that can be earned: a ladder for each game, then the honours. */
export function seedMedals(): Medal[] {
  const earned = Object.keys(gameTags).flatMap((game, gameIndex) =>
    ladder.map(({ name, exp, rarity, color }, index) => ({
      id: 101 + gameIndex * 10 + index,
      kind: 'exp' as const,
      game,
      name: `${game}${name}`,
      description: `在《${game}》累计 ${exp} 经验`,
      icon_url: pictureUrl('medal', `${game}-${index}`),
      color,
      rarity,
      exp_required: exp,
      sort_order: index,
    })),
  )
  const given = honors.map((honor, index) => ({
    game: '',
    icon_url: pictureUrl('medal', honor.name),
    ...honor,
    id: 901 + index,
    kind: 'honor' as const,
    exp_required: 0,
    sort_order: index,
  }))
  return [...earned, ...given]
}
