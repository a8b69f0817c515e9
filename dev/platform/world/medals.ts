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

const honors = [
  { name: '开荒元老', description: '内测时就在车上', rarity: 'legendary', color: '#c2410c' },
  { name: '周赛冠军', description: '拿过一次周赛第一，奖励 600 经验', rarity: 'epic', color: '#d99a2b' },
  { name: '热心群友', description: '帮十位新人修好了网络', rarity: 'rare', color: '#0f9f79' },
  { name: '铁打的夜猫', description: '连续七天凌晨三点还在房里', rarity: 'common', color: '' },
] as const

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
    ...honor,
    id: 901 + index,
    kind: 'honor' as const,
    game: '',
    icon_url: pictureUrl('medal', honor.name),
    exp_required: 0,
    sort_order: index,
  }))
  return [...earned, ...given]
}
