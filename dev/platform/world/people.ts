import type { PresenceState } from '@vostrala/api/records/social'
import { pictureUrl } from '../pictures/draw'
import { seededRandom } from '../pictures/seed'
import type { Clock } from './clock'
import { DAY, HOUR } from './clock'
import { gameTags } from './games'
import type { Medal } from './medals'

interface Activity {
  /** Experience points: one for each minute in a room, up to the monthly limit. */
  exp: number
  minutes: number
  rooms_played: number
  month_minutes: number
}

/** A worn title: slot 0 holds the earned one, the slots above it the honours. */
interface Worn {
  game: string
  medal_id: number
  slot: number
}

export interface User {
  id: number
  nickname: string
  avatar_url: string
  passport_id: string
  phone: string | null
  email: string | null
  password: string | null
  password_updated_at: string | null
  created_at: string
  realname_verified: boolean
  /** The key of the bound authenticator, and the last time step whose code was used. */
  totp: { secret: string; usedStep: number } | null
  /** Whether every sign-in asks for a second factor. */
  secondFactor: boolean
  recoveryCodes: string[]
  /** The bound outside accounts, by their provider. */
  identities: Map<string, { nickname: string; bound_at: string }>
  games: Map<string, Activity>
  medals: Map<number, { awarded_at: string; note: string }>
  worn: Worn[]
  host_rating: number
  host_rating_count: number
  /** What friends see while no client of this user is connected. */
  presence: PresenceState
}

/** One account to try the client with. */
export interface DemoAccount {
  userId: number
  nickname: string
  /** What the user types as the account at the sign-in. */
  name: string
  password: string
  /** The code that the platform "sends" to this account; empty when it has no phone. */
  code: string
  note: string
}

const demo = [
  { nickname: '小满不熬夜', note: '常用账号：有会员、好友和聊天记录' },
  { nickname: '一诺千斤', note: '另一个普通账号，可以和常用账号一起联机' },
  { nickname: '远航', note: '登录需要两步验证（验证器）' },
  { nickname: '姜不辣', note: '萤火联机社的管家' },
  { nickname: '刚到货的萌新', note: '新号：没有会员，也没有实名' },
  { nickname: '访客七七', note: '没绑手机的账号，用通行证 ID 登录' },
]

/** People whom the platform simulates: friends, club members and people in rooms. */
const others = [
  '半糖去冰',
  '夜猫子阿橘',
  '老王开黑',
  '南风知意',
  '芝士排骨',
  '弹道修正中',
  '小熊补刀',
  '三分熟',
  '鹿鸣',
  '一颗柚子',
  '打野的猫',
  '深海鱼丸',
  '月下独酌',
  '不服再来',
  '奶茶续命',
  '锦鲤本鲤',
  '铁憨憨',
  '星河滚烫',
  '修路的土豆',
]

export const FIRST_USER = 1001
const DEMO_PASSWORD = 'vostrala2024'
const DEMO_TOTP = 'JBSWY3DPEHPK3PXPJBSWY3DPEHPK3PXP'

function activity(random: () => number, isNew: boolean): User['games'] {
  const played = Object.keys(gameTags).filter(() => random() > 0.4)
  return new Map(
    (isNew ? [] : played).map((game) => {
      const minutes = Math.floor(random() ** 2 * 20_000) + 30
      const month = Math.min(Math.floor(minutes * random() * 0.4), 6_400)
      return [game, { exp: minutes, minutes, rooms_played: Math.ceil(minutes / 95), month_minutes: month }]
    }),
  )
}

export function createUser(clock: Clock, id: number, nickname: string): User {
  return {
    id,
    nickname,
    avatar_url: pictureUrl('avatar', String(id)),
    passport_id: String(880_000 + id * 7),
    phone: null,
    email: null,
    password: null,
    password_updated_at: null,
    created_at: clock.iso(),
    realname_verified: false,
    totp: null,
    secondFactor: false,
    recoveryCodes: [],
    identities: new Map(),
    games: new Map(),
    medals: new Map(),
    worn: [],
    host_rating: 0,
    host_rating_count: 0,
    presence: 'offline',
  }
}

function awardSeeds(user: User, medals: Medal[], clock: Clock, random: () => number) {
  for (const medal of medals) {
    const earned = medal.kind === 'exp' && (user.games.get(medal.game)?.exp ?? 0) >= medal.exp_required
    if (!earned && !(medal.kind === 'honor' && user.games.size && random() > 0.7)) continue
    const awarded_at = clock.iso(-random() * 200 * DAY)
    user.medals.set(medal.id, { awarded_at, note: medal.kind === 'honor' ? medal.description : '' })
    if (medal.kind === 'honor') continue
    user.worn = user.worn.filter((worn) => worn.game !== medal.game)
    user.worn.push({ game: medal.game, medal_id: medal.id, slot: 0 })
  }
  const honor = medals.find((medal) => medal.kind === 'honor' && user.medals.has(medal.id))
  const game = user.worn[0]?.game
  if (honor && game) user.worn.push({ game, medal_id: honor.id, slot: 1 })
}

export function seedPeople(clock: Clock, medals: Medal[]): User[] {
  const states: PresenceState[] = ['online', 'just_now', 'today', 'days_3', 'week', 'offline', 'long_ago']
  return [...demo.map((account) => account.nickname), ...others].map((nickname, index) => {
    const random = seededRandom(nickname)
    const isDemo = index < demo.length
    const isNew = nickname === '刚到货的萌新'
    const isGuest = nickname === '访客七七'
    const user = createUser(clock, FIRST_USER + index, nickname)
    user.created_at = clock.iso(isNew ? -HOUR : -(60 + random() * 700) * DAY)
    user.games = activity(random, isNew || isGuest)
    user.realname_verified = !isNew && !isGuest
    user.host_rating_count = Math.floor(random() * 40)
    user.host_rating = user.host_rating_count ? Math.round((3.8 + random() * 1.2) * 10) / 10 : 0
    user.presence = isDemo ? 'offline' : (states[index % states.length] ?? 'offline')
    awardSeeds(user, medals, clock, random)
    if (isDemo) {
      user.phone = isGuest ? null : `1380000000${index + 1}`
      user.password = DEMO_PASSWORD
      user.password_updated_at = clock.iso(-30 * DAY)
    }
    if (index === 0) {
      user.email = 'xiaoman@example.com'
      user.identities.set('steam', { nickname: 'xiaoman_no_sleep', bound_at: clock.iso(-90 * DAY) })
      user.identities.set('wechat', { nickname: '小满', bound_at: clock.iso(-80 * DAY) })
    }
    if (nickname === '远航') {
      user.totp = { secret: DEMO_TOTP, usedStep: 0 }
      user.secondFactor = true
      user.recoveryCodes = ['K7QD-29XM', 'P3VA-8WTL', 'H5NC-44RE', 'T9ZB-61YK']
    }
    return user
  })
}

export function demoAccounts(people: User[]): DemoAccount[] {
  return demo.map(({ nickname, note }, index) => {
    const user = people[index]
    if (!user) throw new Error(`no user for the demo account ${nickname}`)
    return {
      userId: user.id,
      nickname,
      name: user.phone ?? user.passport_id,
      password: DEMO_PASSWORD,
      code: user.phone ? `${user.id}${index + 1}${index + 1}` : '',
      note,
    }
  })
}
