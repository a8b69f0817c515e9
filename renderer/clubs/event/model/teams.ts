import type { EventTeamList } from '@vostrala/api/records/events'
import { computed, reactive, ref } from 'vue'
import { api } from '../../../core/api'
import { useResource } from '../../../core/data'
import type { PageActions } from './actions'
import type { EventRecord } from './event'
import type { Members } from './members'
import type { Registration } from './registration'

const roleText: Record<string, string> = { captain: '队长', member: '队员', substitute: '替补' }

/** Teams that the players form themselves. */
export function useEventTeams(
  { event }: EventRecord,
  { registration, registrationsQuery }: Registration,
  { run }: PageActions,
) {
  const eventId = () => event.value?.id ?? 0
  const teamsQuery = reactive(
    useResource(
      'event-teams',
      () => [eventId()],
      ({ params: [id] }) => api.getEventTeams(id),
      (): EventTeamList => ({ items: [], team_member_limit: 0, self_service_teams: false }),
      () => Boolean(event.value?.self_service_teams && registration.value),
    ),
  )
  const teams = computed(() => teamsQuery.data.items)
  const myTeam = computed(() => teams.value.find(({ id }) => id === registration.value?.team_id) ?? null)

  function teamFull(members: number): boolean {
    const limit = event.value?.team_member_limit ?? 0
    return limit > 0 && members >= limit
  }

  /** Who is in which team stands in both answers. */
  const membership = () => Promise.all([registrationsQuery.refresh(), teamsQuery.refresh()])

  return {
    teamsQuery,
    teams,
    myTeam,
    isCaptain: computed(() => myTeam.value !== null && registration.value?.role === 'captain'),
    roleText,
    teamFull,
    creatingTeam: ref(false),
    joinTeam: (teamId: number, role: 'member' | 'substitute') =>
      run(() => api.joinEventTeam({ id: eventId(), team_id: teamId, role }), '加入失败', membership),
    leaveTeam: () => run(() => api.leaveEventTeam(eventId()), '退出失败', membership),
    toggleLock: () =>
      run(
        () => api.updateEventTeam({ id: eventId(), is_locked: !myTeam.value?.is_locked }),
        '操作失败',
        teamsQuery.refresh,
      ),
  } satisfies Members
}

export type Teams = ReturnType<typeof useEventTeams>
