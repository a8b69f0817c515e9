/*
 * Builds a leaderboard of the user and one other player. Only `me` follows the shared `period`;
 * the rows on the board stay as they are.
 */
import type { LeaderboardRow } from '@vostrala/api/records/growth'
import { computed, ref } from 'vue'
import { demoRanks } from '../demo/growth'
import { SELF } from '../demo/people'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

export function leaderboardView({ period, games }: SoftwareDemo): DemoMembers<'LeaderboardView'> {
  const { self, orange } = demoRanks
  // For 'month', `me` has the rank from the demo data, for other periods 18. `clubId` is a ref of
  // its own, not the demo's choice of club.
  return {
    period,
    game: ref('all'),
    gameList: ref(games),
    medalGame: ref(''),
    clubs: ref([]),
    clubId: ref('all'),
    board: ref({ total: 28, items: [orange, self] }),
    me: computed(() => ({ ...self, rank: period.value === 'month' ? self.rank : 18 })),
    ahead: ref(orange),
    around: ref([orange, self]),
    isMe: ({ user_id }: LeaderboardRow) => user_id === SELF,
    rankTone: () => '',
    viewing: ref(0),
    exporting: ref(false),
    exportError: ref(''),
  }
}
