import type { ExpLedgerEntry } from '@vostrala/api/records/growth'
import type { Clock } from './clock'
import { DAY } from './clock'
import { FIRST_USER } from './people'

/** One change of somebody's points. */
interface LedgerEntry extends ExpLedgerEntry {
  user_id: number
}

export const ledgerBlanks = { room_title: '', event_title: '', note: '', operator_nickname: '' }

export function seedLedger(clock: Clock): LedgerEntry[] {
  const entry = (index: number, game: string, points_delta: number, part: Partial<LedgerEntry>) => ({
    id: 8_300 + index,
    user_id: FIRST_USER,
    points_delta,
    game,
    ...ledgerBlanks,
    reason: 'room_time' as const,
    created_at: clock.iso((index - 6) * DAY),
    ...part,
  })
  return [
    entry(1, '方块纪元', 3, { room_title: '新区开荒' }),
    entry(2, '群岛争霸', 5, { room_title: '海岛长局' }),
    entry(3, '群岛争霸', 20, {
      reason: 'event_award',
      event_title: '群岛夜航联赛',
      note: '小组第一，奖励 1200 经验',
    }),
    entry(4, '末日车队', 2, { room_title: '昨晚的车队' }),
    entry(5, '方块纪元', -1, { reason: 'admin_adjust', note: '重复结算更正', operator_nickname: '客服小沃' }),
  ]
}
