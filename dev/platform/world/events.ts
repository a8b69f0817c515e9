import type { Event, EventMatch, EventRegistration, EventTeam } from '@vostrala/api/records/events'
import { pictureUrl } from '../pictures/draw'
import type { Clock } from './clock'
import { DAY, HOUR } from './clock'
import { FIRST_CLUB } from './clubs'
import { FIRST_USER } from './people'

/** The server's own part of an event; what others know better is added to each answer. */
export interface GameEvent extends Omit<Event, 'registration_count'> {
  enroll_starts_at: string
  enroll_ends_at: string
  featured: boolean
}

export interface Registration extends EventRegistration {
  user_id: number
  contact_qq: string
  contact_phone: string
  game_nickname: string
}

interface Team extends Omit<EventTeam, 'member_count' | 'captain_nickname'> {
  event_id: number
}

export interface Match extends Omit<EventMatch, 'home_name' | 'away_name'> {
  event_id: number
  stage_name: string
  status: 'pending' | 'live' | 'finished'
  next_match_id: number | null
}

const text = (value: string) => ({ type: 'text', text: value })
const paragraph = (value: string) => ({ type: 'paragraph', content: [text(value)] })
const document = (heading: string, ...lines: string[]) => ({
  type: 'doc',
  content: [{ type: 'heading', attrs: { level: 2 }, content: [text(heading)] }, ...lines.map(paragraph)],
})

/** Days from now: sign-up opens and closes, the event runs from and to. */
const plans = [
  {
    slug: 'winter-blocks-cup',
    title: '方块冬季杯',
    game: '方块纪元',
    window: [-5, 6, 9, 11],
    status: 'upcoming',
    tier: 'championship',
    club: 0,
    accent: '#4fb3d9',
    teams: true,
  },
  {
    slug: 'isles-night-league',
    title: '群岛夜航联赛',
    game: '群岛争霸',
    window: [-30, -8, -4, 10],
    status: 'ongoing',
    tier: 'ranked',
    club: null,
    accent: '#d98c3f',
    teams: true,
  },
  {
    slug: 'convoy-relay',
    title: '末日车队接力赛',
    game: '末日车队',
    window: [4, 12, 15, 16],
    status: 'upcoming',
    tier: 'major',
    club: null,
    accent: '#c2410c',
    teams: false,
  },
  {
    slug: 'dungeon-sprint',
    title: '地牢百层速降',
    game: '像素地牢',
    window: [-20, -1, 2, 3],
    status: 'upcoming',
    tier: 'casual',
    club: 4,
    accent: '#8b5cf6',
    teams: false,
  },
  {
    slug: 'starport-autumn',
    title: '星港秋收节',
    game: '星港殖民',
    window: [-70, -60, -55, -40],
    status: 'ended',
    tier: 'casual',
    club: 3,
    accent: '#0f9f79',
    teams: false,
  },
] as const

export const FIRST_EVENT = 501

export function seedEvents(clock: Clock): GameEvent[] {
  const day = (days: number) => clock.iso(days * DAY)
  return plans.map((plan, index) => ({
    id: FIRST_EVENT + index,
    slug: plan.slug,
    title: plan.title,
    eyebrow: ['限时盖城', '每晚八点', '四人成车', '', '往期回顾'][index] ?? '',
    game: plan.game,
    description: '拉上朋友报个名，房间、语音和联机网络都由平台准备好。',
    introduction_doc: document(
      '怎么玩',
      '报名后按分组进入比赛房。',
      '迟到十五分钟按弃权处理，请提前试一次联机。',
    ),
    rules: '尊重对手，截图留证，听裁判的。',
    rules_doc: index % 2 ? null : document('规则', '每场三局两胜。', '比分由双方队长提交，裁判确认后生效。'),
    enroll_starts_at: day(plan.window[0]),
    enroll_ends_at: day(plan.window[1]),
    starts_at: day(plan.window[2]),
    ends_at: day(plan.window[3]),
    status: plan.status,
    tier: plan.tier,
    club_id: plan.club === null ? null : FIRST_CLUB + plan.club,
    capacity: plan.teams ? 64 : 0,
    cover_url: pictureUrl('scene', `event-${plan.slug}`),
    thumbnail_url: '',
    accent_color: plan.accent,
    self_service_teams: plan.teams,
    team_member_limit: plan.teams ? 4 : 0,
    external_signup_url: '',
    qq_group: index ? '' : '700100200',
    emergency_contact_qq: '10001000',
    featured: index < 4,
  }))
}

const teamNames = ['晚风车队', '土豆突击', '八点半', '海盐汽水']

export function seedTeams(): Team[] {
  return [0, 1].flatMap((event) =>
    teamNames.map((name, index) => ({
      id: 601 + event * 10 + index,
      event_id: FIRST_EVENT + event,
      name,
      tag: ['WF', 'TD', '830', 'SEA'][index] ?? '',
      about: index === 0 ? '招一名替补，晚上八点后在线' : '',
      is_locked: index === 3,
    })),
  )
}

/** The first account plays in the running league; every team has its people. */
export function seedRegistrations(): Registration[] {
  const entry = (event: number, user: number, team: number, role: Registration['role']) => ({
    event_id: FIRST_EVENT + event,
    user_id: FIRST_USER + user,
    status: 'confirmed' as const,
    team_id: 601 + event * 10 + team,
    team_name: teamNames[team],
    role,
    panel_url: '',
    contact_qq: '123456789',
    contact_phone: '',
    game_nickname: '小满',
  })
  const league = [entry(1, 0, 0, 'captain'), entry(1, 1, 1, 'captain')]
  const others = Array.from({ length: 12 }, (_, index) => {
    const team = index % 4
    return entry(1, 7 + index, team, team > 1 && index < 4 ? 'captain' : 'member')
  })
  const cup = Array.from({ length: 8 }, (_, index) =>
    entry(0, 10 + index, index % 4, index < 4 ? 'captain' : 'member'),
  )
  return [...league, ...others, ...cup]
}

export function seedMatches(clock: Clock): Match[] {
  const match = (id: number, part: Partial<Match>): Match => ({
    id,
    event_id: FIRST_EVENT + 1,
    stage_id: 701,
    stage_name: '半决赛',
    bracket: 'main',
    round: 1,
    ordinal: id - 800,
    status: 'pending',
    home_team_id: null,
    away_team_id: null,
    winner_team_id: null,
    home_score: 0,
    away_score: 0,
    scheduled_at: clock.iso(2 * HOUR),
    stream_url: '',
    next_match_id: 803,
    ...part,
  })
  return [
    match(801, {
      status: 'finished',
      home_team_id: 613,
      away_team_id: 614,
      winner_team_id: 614,
      home_score: 1,
      away_score: 2,
      scheduled_at: clock.iso(-26 * HOUR),
    }),
    match(802, { status: 'live', home_team_id: 611, away_team_id: 612 }),
    match(803, {
      stage_id: 702,
      stage_name: '决赛',
      round: 2,
      away_team_id: 614,
      scheduled_at: clock.iso(50 * HOUR),
      next_match_id: null,
    }),
  ]
}
