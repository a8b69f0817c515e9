/*
 * Holds the demo user's progress, a title earned with it and two leaderboard rows. The title takes
 * its current experience from demoStat, so 720 of the required 600 shows it as reached.
 */
import type { GameGrowth, LeaderboardRow, Medal } from '@vostrala/api/records/growth'
import type { PlayerMedal } from '@vostrala/api/records/social'
import { GAME_NAME } from './game'
import { ORANGE, SELF } from './people'
import { titleIcon } from './pictures'

export const demoStat: Readonly<GameGrowth> = { game: GAME_NAME, exp: 720, minutes: 720, rooms_played: 6 }

export const demoTitle = (): Medal => ({
  id: -30,
  name: '初露锋芒',
  game: GAME_NAME,
  kind: 'exp',
  owned: true,
  exp_required: 600,
  current_exp: demoStat.exp,
  sort_order: 0,
  icon_url: titleIcon,
  rarity: 'common',
  color: '#df4b12',
  description: '和队友一起积累的成长记录',
})

/** The title as a player's card shows it. */
export function demoWornTitle(): PlayerMedal {
  const { id, name, icon_url, rarity, color, description } = demoTitle()
  return { medal_id: id, name, icon_url, rarity, color, description }
}

/**
 * The 720 of `self` repeats demoStat by hand, so change both together. ORANGE is one rank better
 * with 60 more.
 */
export const demoRanks = {
  self: { user_id: SELF, rank: 12, exp: 720, minutes: 720 },
  orange: { user_id: ORANGE, rank: 11, exp: 780, minutes: 780 },
} satisfies Record<string, LeaderboardRow>
