/*
 * Provides the teams, matches and reported results of three demo events. Teams come from a compact
 * table, and matches from tuples that `match` expands into full records. Pairings, scores and
 * links between matches are written by hand and must fit together, because nothing here moves a
 * winner on to the next match. Events, teams and matches refer to each other only by id.
 */
import type { EventMatch, EventTeam, MatchResultEntry } from '@vostrala/api/records/events'
import type { Clock } from './clock'
import { HOUR } from './clock'
import { FIRST_EVENT } from './events'
import { FIRST_USER } from './people'

/**
 * The number of members and the captain's name are not stored with a team. The registrations carry
 * `team_id` and `role`, from which both can be found.
 */
export interface Team extends Omit<EventTeam, 'member_count' | 'captain_nickname'> {
  event_id: number
}

export interface Match extends Omit<EventMatch, 'home_name' | 'away_name'> {
  event_id: number
  stage_name: string
  stage_ordinal: number
  status: 'pending' | 'live' | 'finished'
  /**
   * The match that the winner goes on to, or null if none follows. It doesn't tell where the loser
   * goes: the loser of 801 plays in 804, although 801 points to 803.
   */
  next_match_id: number | null
}

export interface ReportedResult extends Omit<MatchResultEntry, 'home_name' | 'away_name'> {
  user_id: number
  winner_team_id: number | null
}

/** For each event: its index, the id of its first team, and the name, tag and text of each team. */
const teams: [event: number, first: number, teams: [name: string, tag?: string, about?: string][]][] = [
  [
    0,
    601,
    [
      ['雪线以上', 'SNOW', '差一名会红石的，图纸已经画好了'],
      ['半砖工作室', 'SLAB'],
      ['二十四小时烟囱', '24H', '队名长，工期短'],
      ['门朝南'],
    ],
  ],
  [
    1,
    611,
    [
      ['晚风车队', 'WF', '招一名替补，晚上八点后在线'],
      ['土豆突击', 'TD'],
      ['八点半', '830', '准时开船，过时不候'],
      ['海盐汽水', 'SEA'],
      ['夜航灯塔', 'LUX'],
      ['三号码头', 'P3'],
      ['迷路的罗盘'],
      ['咸鱼舰队', 'FISH', '重在参与'],
    ],
  ],
  [
    5,
    641,
    [
      ['环形山农场', 'RING'],
      ['低重力', 'LOWG'],
      ['轨道食堂', 'EAT'],
      ['第九温室'],
      ['土星慢递', 'SLOW'],
      ['黑土'],
    ],
  ],
]

/**
 * Ids count up from the event's first id, so the third team of the league is 611 + 2 = 613.
 * `seedRegistrations` repeats the first ids and the team counts (4, 8 and 6), so change both
 * places together. Teams outside the first event are all locked, and in the first event only one
 * is.
 */
export const seedTeams = (): Team[] =>
  teams.flatMap(([event, first, names]) =>
    names.map(([name, tag = '', about = ''], index) => ({
      id: first + index,
      event_id: FIRST_EVENT + event,
      name,
      tag,
      about,
      is_locked: name === '门朝南' || event !== 0,
    })),
  )

/**
 * The keys are stage ids. Stages 711 and 712 belong to one event, where the ordinal puts the
 * groups before the knock-out.
 */
const stages = {
  701: { stage_name: '淘汰赛', stage_ordinal: 1 },
  711: { stage_name: '小组赛', stage_ordinal: 1 },
  712: { stage_name: '淘汰赛', stage_ordinal: 2 },
}

export function seedMatches(clock: Clock): Match[] {
  // A score makes the match finished and decides the winner: `[1, 2]` gives the away team, and a
  // draw such as `[2, 2]` gives null. Without a score the match is pending at 0:0, even if its
  // time has passed, as with 825. Stage 701 leads to the event at index 1, the other stages to
  // index 5. The ordinal is the end of the id, 3 for 803, unless `part` overrides it.
  const match = (
    id: number,
    [stage_id, bracket, round]: [stage: keyof typeof stages, bracket: string, round: number],
    [home, away, score]: [home: number | null, away: number | null, score?: [number, number]],
    hoursFromNow: number,
    part: Partial<Match> = {},
  ): Match => ({
    id,
    event_id: FIRST_EVENT + (stage_id < 711 ? 1 : 5),
    stage_id,
    ...stages[stage_id],
    bracket,
    round,
    ordinal: id % 100,
    status: score ? 'finished' : 'pending',
    home_team_id: home,
    away_team_id: away,
    winner_team_id: score && score[0] !== score[1] ? (score[0] > score[1] ? home : away) : null,
    home_score: score?.[0] ?? 0,
    away_score: score?.[1] ?? 0,
    scheduled_at: clock.iso(hoursFromNow * HOUR),
    stream_url: '',
    note: '',
    next_match_id: null,
    ...part,
  })

  // Teams 611 and 612 won 805 and 806 and now meet in 802. Team 614 won 801 and waits in the
  // final, 803, while the loser 613 waits in 804. The null places belong to the winner and the
  // loser of 802, which is still running. That match has no score, so its status must be set
  // explicitly.
  const league = [
    match(801, [701, 'main', 2], [613, 614, [1, 2]], -26, { ordinal: 2, next_match_id: 803 }),
    match(802, [701, 'main', 2], [611, 612], -0.5, {
      ordinal: 1,
      status: 'live',
      stream_url: 'https://live.example.com/isles',
      next_match_id: 803,
    }),
    match(803, [701, 'main', 3], [null, 614], 50),
    match(804, [701, 'consolation', 1], [613, null], 48),
    match(805, [701, 'main', 1], [611, 616, [2, 0]], -76, { next_match_id: 802 }),
    match(806, [701, 'main', 1], [617, 612, [1, 2]], -75, { next_match_id: 802 }),
    match(807, [701, 'main', 1], [613, 618, [2, 1]], -52, { next_match_id: 801 }),
    match(808, [701, 'main', 1], [615, 614, [0, 1]], -51, {
      note: '对手迟到十五分钟，判负',
      next_match_id: 801,
    }),
  ]

  // A group stage, then a knock-out with a losers' bracket, whose final had to be played again.
  const harvest = [
    match(821, [711, 'group:1', 1], [641, 642, [3, 1]], -1200),
    match(822, [711, 'group:1', 2], [642, 643, [2, 2]], -1198),
    match(823, [711, 'group:1', 3], [643, 641, [0, 2]], -1196),
    match(824, [711, 'group:2', 1], [644, 645, [1, 0]], -1200),
    match(825, [711, 'group:2', 2], [645, 646], -1198, { note: '双方都没有提交结果，本场不计分' }),
    match(826, [711, 'group:2', 3], [646, 644, [1, 3]], -1196),
    match(827, [712, 'winners', 1], [641, 644, [1, 2]], -1152, { next_match_id: 830 }),
    match(828, [712, 'losers', 1], [642, 646, [2, 0]], -1152, { next_match_id: 829 }),
    match(829, [712, 'losers', 2], [641, 642, [2, 1]], -1128, { next_match_id: 830 }),
    match(830, [712, 'grand_final', 1], [644, 641, [1, 2]], -1104, { next_match_id: 831 }),
    match(831, [712, 'grand_final', 2], [644, 641, [2, 3]], -1102),
  ]
  // In the second event, 644 beat 641 in match 827, but 641 came back through the losers' bracket
  // and won 830. Each then had one defeat in the knock-out, so 831 decides. The matches of both
  // events share one list, and `event_id` tells them apart.
  return [...league, ...harvest]
}

/** The results that the first account has reported: one is approved, the other must be sent again. */
export const seedResults = (): ReportedResult[] => [
  {
    id: 851,
    user_id: FIRST_USER,
    match_id: 805,
    home_score: 2,
    away_score: 0,
    winner_team_id: null,
    status: 'approved',
  },
  {
    id: 852,
    user_id: FIRST_USER,
    match_id: 802,
    home_score: 2,
    away_score: 1,
    winner_team_id: null,
    status: 'rejected',
    review_note: '截图里看不到终局比分，对方队长也提出了异议，请打完第三局后重新提交',
  },
]
