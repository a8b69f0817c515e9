/*
 * Makes up the past of the first account. `seedLedger` returns a history of point changes, and
 * `playForMonths` writes play totals and medals straight into a user. The two don't compute
 * anything from each other, so a change to one leaves the other as it was.
 */
import type { ExpLedgerEntry } from '@vostrala/api/records/growth'
import { seededRandom } from '../pictures/seed'
import type { Clock } from './clock'
import { DAY } from './clock'
import { FIRST_USER, type User } from './people'

/** One change of somebody's points. */
interface LedgerEntry extends ExpLedgerEntry {
  user_id: number
}

/**
 * Gives each row all text fields, so that a row names only those that its reason needs.
 */
export const ledgerBlanks = { room_title: '', event_title: '', note: '', operator_nickname: '' }

const evenings = [
  { game: '群岛争霸', titles: ['海岛长局', '禁开图，慢慢来', '通宵到天亮'] },
  { game: '星港殖民', titles: ['产线交流', '土豆丰收季'] },
  { game: '山海牌局', titles: ['东风场，四缺一', '周末雀友会'] },
]

/** The changes of the first account's points, oldest first: evenings in rooms, event awards and a correction. */
export function seedLedger(clock: Clock): LedgerEntry[] {
  // All random choices below draw from this one sequence, so an added or removed draw shifts the
  // values of all later rows.
  const random = seededRandom('ledger')
  // The list must not be empty, or the result is undefined in spite of its type.
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!
  const entry = (
    daysAgo: number,
    game: string,
    points_delta: number,
    part: Partial<LedgerEntry>,
  ): Omit<LedgerEntry, 'id'> => ({
    user_id: FIRST_USER,
    points_delta,
    game,
    ...ledgerBlanks,
    reason: 'room_time',
    created_at: clock.iso(-daysAgo * DAY),
    ...part,
  })
  // The rows must run from oldest to newest. They are 3.1 days apart and the random part stays
  // below one day, so they can't change places: the first lies about 120 days back, the last 11 to
  // 12. Indexes 7, 19 and 31 become event awards, and the others earn 1 to 6 points in a room.
  const months = Array.from({ length: 36 }, (_, index) => {
    const { game, titles } = pick(evenings)
    const daysAgo = 8 + (36 - index) * 3.1 + random()
    if (index % 12 !== 7)
      return entry(daysAgo, game, 1 + Math.floor(random() * 6), { room_title: pick(titles) })
    return entry(daysAgo, game, 10, {
      reason: 'event_award',
      event_title: '每月一战',
      note: '参与奖，奖励 600 经验',
    })
  })
  const rows = [
    ...months,
    entry(5, '方块纪元', 3, { room_title: '新区开荒' }),
    entry(4, '群岛争霸', 5, { room_title: '海岛长局' }),
    entry(3, '群岛争霸', 20, {
      reason: 'event_award',
      event_title: '群岛夜航联赛',
      note: '小组第一，奖励 1200 经验',
    }),
    entry(2, '末日车队', 2, { room_title: '昨晚的车队' }),
    entry(1, '方块纪元', -1, {
      reason: 'admin_adjust',
      note: '重复结算更正',
      operator_nickname: '客服小沃',
    }),
  ]
  // Ids follow the order of time: the 36 generated rows and 5 fixed ones get 8300 to 8340.
  return rows.map((row, index) => ({ id: 8_300 + index, ...row }))
}

/** Gives the account months of play: one game at the monthly limit, one half way to the next title, one just begun. */
export function playForMonths({ games, medals }: User, clock: Clock) {
  // Experience equals minutes here, and a room counts for up to 80 minutes: 4125 minutes make 52
  // rooms, and 45 make one.
  const play = (game: string, minutes: number, month_minutes: number) =>
    games.set(game, { exp: minutes, minutes, rooms_played: Math.ceil(minutes / 80), month_minutes })
  play('星港殖民', 19_413, 6_000)
  play('末日车队', 4_125, 320)
  play('像素地牢', 45, 45)
  const award = (id: number, daysAgo: number, note = '') =>
    medals.set(id, { awarded_at: clock.iso(-daysAgo * DAY), note })
  award(121, 150)
  award(122, 64)
  award(905, 12, '冬季赛季前 10%，展示到赛季结束')
  award(906, 3, '小组第一')
  award(907, 210, '停运纪念')
}
