import type { Event, EventRegistration } from '@vostrala/api/records/events'
import type { Clock } from './clock'
import { DAY } from './clock'
import { FIRST_CLUB } from './clubs'
import { eventTexts } from './event-texts'
import { FIRST_USER } from './people'

/** An event as the server stores it. The number of sign-ups and the club's name are added to each answer. */
export interface GameEvent extends Omit<Event, 'registration_count' | 'club_name'> {
  featured: boolean
  /** How many players without an account here have signed up. They make a demo event as full as a real one. */
  others_registered: number
}

export interface Registration extends EventRegistration {
  user_id: number
  contact_qq: string
  contact_phone: string
  game_nickname: string
}

interface Plan extends Pick<GameEvent, 'title' | 'game' | 'status' | 'description'> {
  slug: string
  eyebrow?: string
  tier?: string
  /** Start and end in days from now: `runs` is for the event, `enrolls` for the sign-up. */
  runs: [number, number]
  enrolls?: [number, number]
  club?: number
  accent: string
  capacity?: number
  /** The most members of a team that players have created. Missing if players can't create teams. */
  team?: number
  others: number
}

/** Events in every phase. */
const plans: Plan[] = [
  {
    slug: 'winter-blocks-cup',
    title: '方块冬季杯',
    eyebrow: '限时盖城',
    game: '方块纪元',
    description:
      '三天时间，一片雪原，一座城。四人一队从零开始，评委和观众一起投票选出今年冬天最想住进去的地方。',
    status: 'upcoming',
    tier: 'championship',
    runs: [9, 11],
    enrolls: [-5, 6],
    club: 0,
    accent: '#ffb35c',
    capacity: 64,
    team: 4,
    others: 29,
  },
  {
    slug: 'isles-night-league',
    title: '群岛夜航联赛',
    eyebrow: '每晚八点',
    game: '群岛争霸',
    description: '八支舰队，三轮淘汰，每晚八点准时起锚。灯塔亮着的时候，海峡归最后一支船队所有。',
    status: 'ongoing',
    tier: 'ranked',
    runs: [-4, 10],
    enrolls: [-30, -8],
    accent: '#6fd3e8',
    capacity: 32,
    team: 4,
    others: 9,
  },
  {
    slug: 'convoy-relay',
    title: '末日车队接力赛',
    eyebrow: '四人成车',
    game: '末日车队',
    description: '沙暴过境之前，把最后一车燃油送到两百公里外的避难所。每队四棒，换人不停车。',
    status: 'upcoming',
    tier: 'major',
    runs: [15, 16],
    enrolls: [4, 12],
    accent: '#ff8f4d',
    others: 0,
  },
  {
    slug: 'tiles-beast-night',
    title: '山海雀神夜',
    eyebrow: '今晚开局',
    game: '山海牌局',
    description: '神兽入座，东风先行。十六桌同时开打，打满八圈，决出今晚的雀神。',
    status: 'upcoming',
    tier: 'casual',
    runs: [61 / 1440, 0.3],
    club: 1,
    accent: '#f2c45a',
    capacity: 64,
    others: 48,
  },
  {
    slug: 'dungeon-sprint',
    title: '地牢百层速降',
    game: '像素地牢',
    description: '一盏灯，一把捡来的剑，一百层台阶。最先踩到底的人，名字刻在井口。',
    status: 'upcoming',
    tier: 'ranked',
    runs: [2, 3],
    enrolls: [-20, -1],
    club: 4,
    accent: '#b794ff',
    capacity: 100,
    others: 96,
  },
  {
    slug: 'starport-autumn',
    title: '星港秋收节',
    eyebrow: '往期回顾',
    game: '星港殖民',
    description: '六个殖民地比谁的土豆先铺满环形山。冠军把铁路修到了隔壁小行星。',
    status: 'ended',
    tier: 'casual',
    runs: [-55, -40],
    enrolls: [-70, -60],
    club: 3,
    accent: '#7fe0b1',
    others: 18,
  },
]

export const FIRST_EVENT = 501

export function seedEvents(clock: Clock): GameEvent[] {
  const day = (days?: number) => (days === undefined ? '' : clock.iso(days * DAY))
  return plans.map((plan, index) => ({
    id: FIRST_EVENT + index,
    slug: plan.slug,
    title: plan.title,
    eyebrow: plan.eyebrow ?? '',
    game: plan.game,
    description: plan.description,
    ...eventTexts(plan.slug),
    enroll_starts_at: day(plan.enrolls?.[0]),
    enroll_ends_at: day(plan.enrolls?.[1]),
    starts_at: day(plan.runs[0]),
    ends_at: day(plan.runs[1]),
    status: plan.status,
    tier: plan.tier ?? '',
    club_id: plan.club === undefined ? null : FIRST_CLUB + plan.club,
    club_event_share_template:
      plan.club === 0 ? '{俱乐部}喊你上车！{活动}开始报名了，玩的是《{游戏}》\n{链接}\n{QQ群信息}' : '',
    capacity: plan.capacity ?? 0,
    cover_url: `/media/events/${plan.slug}.webp`,
    thumbnail_url: `/media/events/${plan.slug}-small.webp`,
    accent_color: plan.accent,
    self_service_teams: !!plan.team,
    team_member_limit: plan.team ?? 0,
    external_signup_url: plan.slug === 'convoy-relay' ? 'https://www.vostrala.com/events/convoy-relay' : '',
    qq_group: index ? '' : '700100200',
    emergency_contact_qq: plan.club === undefined ? '10001000' : '',
    featured: plan.status !== 'ended',
    others_registered: plan.others,
  }))
}

/** The first account plays in the running league, and has signed up for tonight's event and for the dungeon event. */
export function seedRegistrations(): Registration[] {
  const entry = (event: number, user: number, part: Partial<Registration> = {}): Registration => ({
    event_id: FIRST_EVENT + event,
    user_id: FIRST_USER + user,
    status: 'confirmed',
    team_id: null,
    panel_url: '',
    contact_qq: '123456789',
    contact_phone: '',
    game_nickname: '小满',
    ...part,
  })
  const demo = [
    entry(1, 0, { team_id: 611, role: 'captain', panel_url: 'panel.vostrala.com:27015/isles/a7' }),
    entry(1, 1, { team_id: 612, role: 'captain' }),
    entry(3, 0, { status: 'checked_in' }),
    entry(4, 0, { status: 'pending' }),
  ]
  // All others join the teams in turn. The first member of a team becomes its captain.
  const crew = (event: number, first: number, teams: number, led: number, people: number) =>
    Array.from({ length: people }, (_, index) => {
      const place = index + led
      const role = place < teams ? 'captain' : place < teams * 2 ? 'member' : 'substitute'
      return entry(event, 6 + index, { team_id: first + (place % teams), role })
    })
  return [...demo, ...crew(1, 611, 8, 2, 19), ...crew(0, 601, 4, 0, 13), ...crew(5, 641, 6, 0, 18)]
}
