import { computed, ref, shallowRef } from 'vue'
import { demoTeams } from '../demo/room'
import type { TourTeams, TourWorld } from './world'

export function createTourTeams(guarded: TourWorld['guarded']): TourTeams {
  const snapshot = shallowRef(demoTeams())
  return {
    snapshot,
    teams: computed(() => snapshot.value.teams),
    pending: ref(false),
    error: ref(''),
    teamId: (userId) => snapshot.value.memberships.find(({ user_id }) => user_id === userId)?.team_id ?? 0,
    // Without a `teamId`, the live store creates a new team. Here the first team is enough.
    change: guarded((userId: number, teamId = 1) => {
      const { memberships, ...rest } = snapshot.value
      snapshot.value = {
        ...rest,
        memberships: memberships.map((entry) =>
          entry.user_id === userId ? { ...entry, team_id: teamId } : entry,
        ),
      }
    }),
  }
}
