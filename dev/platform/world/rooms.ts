import type { DepartedMember, StreamLink } from '@vostrala/api/records/rooms'
import type { Clock } from './clock'
import { MINUTE } from './clock'
import { FIRST_CLUB } from './clubs'
import { FIRST_EVENT } from './events'
import { FIRST_USER } from './people'
import { teammateOf, type Link } from './teammates'

export interface Seat {
  user_id: number
  joined_at: number
  voice_muted: boolean
  /** Empty until the member's network has reported one. */
  virtual_ip: string
  ip_location: string
  ip_isp: string
  team_id: number
  team_revision: number
  quality: Record<string, unknown>
  /** A teammate's latency, packet loss and route, if they were changed. Default: as in `teammates`. */
  link?: Link
  voice: { mic: boolean; deaf: boolean } | null
}

/** One stay that has ended. */
interface Departure extends Omit<DepartedMember, 'nickname'> {
  banned: boolean
}

export interface Room {
  id: number
  code: string
  title: string
  game: string
  club_id: number | null
  event_id: number | null
  match_id: number | null
  host_user_id: number
  host_entered_at: string | null
  created_at: string
  max_players: number
  closed: { reason: string; at: string } | null
  locked: boolean
  password: string
  notice: string
  mode: 'p2p' | 'cloud'
  voice_mute_all: boolean
  voice_allow_unmute: boolean
  force_relay: boolean
  tags: string[]
  stream_links: StreamLink[]
  min_points: number | null
  max_points: number | null
  cloud_host_id: number | null
  seats: Seat[]
  departures: Departure[]
  teams: { id: number; name: string }[]
  teams_revision: number
  /** The version of the room's network. A new version makes everybody connect again. */
  epoch: number
  /** The client that holds each user's open microphone. Another client only gets it by a takeover. */
  microphones: Map<number, { claim_id: string; revision: number }>
}

export function createSeat(userId: number, joinedAt: number): Seat {
  const teammate = teammateOf(userId)
  return {
    user_id: userId,
    joined_at: joinedAt,
    voice_muted: false,
    virtual_ip: teammate?.virtualIp ?? '',
    ip_location: teammate?.location ?? '本地',
    ip_isp: teammate?.isp ?? '局域网',
    team_id: 0,
    team_revision: 0,
    quality: teammate
      ? simulatedQuality(teammate.latencyMs, teammate.lossPct)
      : { measuring: true, grade: 0 },
    voice: null,
  }
}

export function simulatedQuality(rtt: number, loss: number): Record<string, unknown> {
  const grade = loss > 1 || rtt > 150 ? 1 : rtt > 60 ? 2 : rtt > 30 ? 3 : 4
  return {
    rtt_ms: rtt,
    jitter_ms: Math.round(rtt / 9),
    loss_pct: loss,
    grade,
    node_grade: 4,
    cause: grade > 2 ? '' : loss > 1 ? 'self' : 'path',
    measuring: false,
    limited_by: loss > 1 ? ['loss'] : grade < 4 ? ['rtt'] : [],
  }
}

/** Six characters that can't be misread: no I, O, 0 or 1. */
function roomCode(random: () => number = Math.random): string {
  const letters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
  return Array.from({ length: 6 }, () => letters[Math.floor(random() * letters.length)]).join('')
}

export function createRoom(
  clock: Clock,
  id: number,
  part: Partial<Room> & Pick<Room, 'title' | 'game'>,
): Room {
  return {
    id,
    code: roomCode(),
    club_id: null,
    event_id: null,
    match_id: null,
    host_user_id: 0,
    host_entered_at: null,
    created_at: clock.iso(),
    max_players: 8,
    closed: null,
    locked: false,
    password: '',
    notice: '',
    mode: 'p2p',
    voice_mute_all: false,
    voice_allow_unmute: true,
    force_relay: false,
    tags: [],
    stream_links: [],
    min_points: null,
    max_points: null,
    cloud_host_id: null,
    seats: [],
    departures: [],
    teams: [],
    teams_revision: 1,
    epoch: 1,
    microphones: new Map(),
    ...part,
  }
}

interface RoomPlan extends Partial<Room> {
  code: string
  title: string
  game: string
  /** The members, by their index among the seeded people. The first one is the host, unless `host` is given. */
  people: number[]
  host?: number
  /** How long the room has been open, in minutes. */
  age: number
}

const plans: RoomPlan[] = [
  {
    code: 'FANGK2',
    title: '新档第一天，来砍树',
    game: '方块纪元',
    people: [6, 7, 8],
    age: 42,
    tags: ['生存', '萌新友好'],
    notice: '出生点左边是公共箱子，拿多少放多少。',
  },
  {
    code: 'HADAA3',
    title: '海岛长局，缺一个文明',
    game: '群岛争霸',
    people: [9, 10],
    age: 15,
    tags: ['长局'],
  },
  {
    code: 'CHEDU4',
    title: '噩梦难度缺医生',
    game: '末日车队',
    people: [11, 12, 13],
    age: 8,
    max_players: 4,
    tags: ['噩梦难度', '缺医生'],
    min_points: 10,
  },
  { code: 'DLBCS5', title: '无尽百层', game: '像素地牢', people: [14], age: 3, tags: ['无尽'] },
  {
    code: 'XNGGG6',
    title: '产线交流，不打架',
    game: '星港殖民',
    people: [15, 16],
    age: 130,
    tags: ['产线党'],
  },
  {
    code: 'SHMJQ7',
    title: '东风场，四缺一',
    game: '山海牌局',
    people: [17, 18, 19],
    age: 21,
    max_players: 4,
  },
  { code: 'MMFAN8', title: '熟人局', game: '方块纪元', people: [20], age: 55, password: '8888' },
  { code: 'SUUMEN', title: '打到关键处，先锁门', game: '像素地牢', people: [21, 22], age: 76, locked: true },
  {
    code: 'YHSCL9',
    title: '萤火生存服日常',
    game: '方块纪元',
    people: [23],
    host: 6,
    age: 240,
    club_id: FIRST_CLUB,
    max_players: 32,
    mode: 'cloud',
    cloud_host_id: 3001,
  },
  { code: 'ZHMKH2', title: '周末团热身', game: '群岛争霸', people: [24], age: 5, club_id: FIRST_CLUB + 1 },
  {
    code: 'BSFBJ3',
    title: '夜航联赛 · 半决赛',
    game: '群岛争霸',
    people: [],
    host: 0,
    age: 30,
    event_id: FIRST_EVENT + 1,
    match_id: 802,
    stream_links: [{ id: 1, title: '官方解说', url: 'https://live.example.com/isles' }],
  },
]

export function seedRooms(clock: Clock): Room[] {
  const open = plans.map(({ people, host = people[0] ?? 0, age, ...plan }, index) => {
    const opened = clock.now() - age * MINUTE
    const at = new Date(opened).toISOString()
    return createRoom(clock, 2001 + index, {
      ...plan,
      host_user_id: FIRST_USER + host,
      created_at: at,
      host_entered_at: people.length ? at : null,
      seats: people.map((person, place) => createSeat(FIRST_USER + person, opened + place * 2 * MINUTE)),
    })
  })
  const yesterday = (minutes: number) => clock.iso(-minutes * MINUTE)
  const closed = createRoom(clock, 2050, {
    code: 'ZUWNN4',
    title: '昨晚的车队',
    game: '末日车队',
    host_user_id: FIRST_USER + 7,
    created_at: yesterday(1_600),
    host_entered_at: yesterday(1_600),
    closed: { reason: '', at: yesterday(1_400) },
    departures: [0, 1, 7].map((person) => ({
      user_id: FIRST_USER + person,
      kicked: false,
      banned: false,
      joined_at: yesterday(1_590 - person),
      left_at: yesterday(1_400),
    })),
  })
  return [...open, closed]
}
