import { pictureUrl } from '../pictures/draw'
import type { Clock } from './clock'
import { chinaDay, DAY, HOUR } from './clock'
import { FIRST_USER } from './people'

export interface Club {
  id: number
  slug: string
  name: string
  description: string
  avatar_url: string
  theme_color: string
  background_url: string
  banner_url: string
  tags: string[]
  links: { label: string; url: string }[]
  announcement: string
  invite_template: string
  price_cents: number
  list_price_cents: number
  promo_label: string
  promo_ends_at: string | null
  agents: number[]
  stewards: number[]
}

export interface Membership {
  club_id: number
  user_id: number
  access_until: string | null
  joined_at: string
  banned_at: string | null
}

export interface Gathering {
  id: number
  club_id: number
  game: string
  starts_at: string
  playstyle_label: string
  intensity_label: string
  max_players: number
  host_user_id: number
  note: string
  people: Set<number>
}

export interface Campaign {
  id: number
  club_id: number
  title: string
  description: string
  reward_name: string
  reward_kind: 'voucher' | 'content' | 'manual'
  reward_quantity: number
  audience: 'all' | 'new_online' | 'new_member'
  streak_mode: 'cumulative' | 'any' | 'first_checkin' | 'first_online'
  target_days: number
  status: 'published' | 'paused' | 'ended'
  starts_at: string
  enroll_ends_at: string
  ends_at: string
  claim_ends_at: string | null
  stock: number
  allocated: number
  validity_days: number | null
}

const seeds = [
  {
    slug: 'firefly',
    name: '萤火联机社',
    description: '下班后的第二个客厅，什么都玩一点',
    theme_color: '#e08a2e',
    tags: ['综合', '晚间档', '萌新友好'],
    announcement: '周五晚八点「方块纪元」新档开服，先到先选出生点。',
    price: 1800,
  },
  {
    slug: 'weekend',
    name: '周末开黑团',
    description: '平时潜水，周末爆肝',
    theme_color: '#2f86d6',
    tags: ['周末', '长局'],
    announcement: '',
    price: 1200,
  },
  {
    slug: 'masons',
    name: '方块建造局',
    description: '一座城一座城地盖过去',
    theme_color: '#0f9f79',
    tags: ['方块纪元', '建筑', '红石'],
    announcement: '第七区地铁三号线贯通，欢迎试乘。',
    price: 2500,
  },
  {
    slug: 'starport',
    name: '星港远征队',
    description: '产线不停，土豆不断',
    theme_color: '#7c5ce0',
    tags: ['星港殖民', '产线党'],
    announcement: '',
    price: 1500,
  },
  {
    slug: 'nightcats',
    name: '夜猫子俱乐部',
    description: '零点以后才开始热身',
    theme_color: '#dc3f5d',
    tags: ['深夜', '群岛争霸'],
    announcement: '凌晨场请把麦克风增益调低，室友要紧。',
    price: 900,
  },
]

export const FIRST_CLUB = 11

export function seedClubs(clock: Clock): Club[] {
  return seeds.map((seed, index) => ({
    id: FIRST_CLUB + index,
    slug: seed.slug,
    name: seed.name,
    description: seed.description,
    avatar_url: pictureUrl('club-emblem', seed.slug),
    theme_color: seed.theme_color,
    background_url: pictureUrl('club-background', seed.slug),
    banner_url: index % 2 ? '' : pictureUrl('club-banner', seed.slug),
    tags: seed.tags,
    links: index ? [] : [{ label: '俱乐部手册', url: 'https://www.vostrala.com/clubs/firefly' }],
    announcement: seed.announcement,
    invite_template: index ? '' : '{俱乐部}缺人！《{游戏}》「{房名}」房间号 {房间号}\n{链接}\n{上车码}',
    price_cents: seed.price,
    list_price_cents: index === 0 ? 2500 : seed.price,
    promo_label: index === 0 ? '开服特惠' : '',
    promo_ends_at: index === 0 ? clock.iso(5 * DAY) : null,
    agents: [FIRST_USER + 8 + index],
    stewards: index === 0 ? [FIRST_USER + 3] : [FIRST_USER + 13 + index],
  }))
}

/** The demo accounts have memberships that are active, expired or without access. All others have two active ones. */
export function seedMemberships(clock: Clock, people: number[]): Membership[] {
  const entry = (user: number, club: number, daysLeft: number | null): Membership => ({
    club_id: FIRST_CLUB + club,
    user_id: FIRST_USER + user,
    access_until: daysLeft === null ? null : clock.iso(daysLeft * DAY),
    joined_at: clock.iso(-40 * DAY),
    banned_at: null,
  })
  const demo = [
    entry(0, 0, 26),
    entry(0, 2, 3),
    entry(0, 4, -6),
    entry(1, 0, 12),
    entry(1, 1, null),
    entry(2, 1, 40),
    entry(3, 0, null),
  ]
  const others = people.slice(6).flatMap((_, index) => {
    const club = index % seeds.length
    return [entry(index + 6, club, 20 + index), entry(index + 6, (club + 2) % seeds.length, 9 + index)]
  })
  return [...demo, ...others]
}

export function seedGatherings(clock: Clock): Gathering[] {
  const plans = [
    { club: 0, game: '方块纪元', hours: 5, playstyle: '新档开荒', intensity: '轻松', max: 16, host: 9 },
    { club: 0, game: '末日车队', hours: 28, playstyle: '噩梦四人车', intensity: '硬核', max: 4, host: 12 },
    { club: 0, game: '像素地牢', hours: 74, playstyle: '百层速通', intensity: '上头', max: 3, host: 15 },
    { club: 2, game: '方块纪元', hours: 50, playstyle: '地铁验收', intensity: '养老', max: 24, host: 11 },
    { club: 4, game: '群岛争霸', hours: 11, playstyle: '通宵长局', intensity: '上头', max: 8, host: 13 },
  ]
  return plans.map((plan, index) => ({
    id: 301 + index,
    club_id: FIRST_CLUB + plan.club,
    game: plan.game,
    starts_at: clock.iso(plan.hours * HOUR),
    playstyle_label: plan.playstyle,
    intensity_label: plan.intensity,
    max_players: plan.max,
    host_user_id: FIRST_USER + plan.host,
    note: index ? '' : '带上镐子就行，其余装备俱乐部出。',
    people: new Set([plan.host, plan.host + 2, plan.host + 5].map((offset) => FIRST_USER + offset)),
  }))
}

export function seedCampaigns(clock: Clock): Campaign[] {
  const common = {
    club_id: FIRST_CLUB,
    audience: 'all' as const,
    status: 'published' as const,
    starts_at: clock.iso(-10 * DAY),
    enroll_ends_at: clock.iso(10 * DAY),
    ends_at: clock.iso(20 * DAY),
    allocated: 7,
  }
  return [
    {
      ...common,
      id: 401,
      title: '冬季打卡',
      description: '活动期间累计签到七天，送两张日卡。',
      reward_name: '平台日卡',
      reward_kind: 'voucher',
      reward_quantity: 2,
      streak_mode: 'cumulative',
      target_days: 7,
      claim_ends_at: null,
      stock: 100,
      validity_days: 30,
    },
    {
      ...common,
      id: 402,
      title: '三连签到领披风',
      description: '任意连续签到三天，领一件方块纪元披风。',
      reward_name: '萤火披风兑换码',
      reward_kind: 'content',
      reward_quantity: 1,
      streak_mode: 'any',
      target_days: 3,
      claim_ends_at: clock.iso(25 * DAY),
      stock: 0,
      validity_days: null,
    },
  ]
}

/** The first account has checked in on most of the last days, but not yet today. */
export function seedCheckins(clock: Clock): Map<string, Set<string>> {
  const days = [1, 2, 4, 5, 6, 9].map((ago) => chinaDay(clock.now() - ago * DAY))
  return new Map([[checkinKey(FIRST_USER, FIRST_CLUB), new Set(days)]])
}

export const checkinKey = (userId: number, clubId: number) => `${userId}/${clubId}`
