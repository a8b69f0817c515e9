import { computed, reactive } from 'vue'
import { api } from '../../../core/api'
import { useResource } from '../../../core/resources'
import type { PageActions } from './actions'
import type { EventRecord } from './event'
import type { Members } from './members'
import type { Registration } from './registration'

const roleText: Record<string, string> = { captain: '队长', member: '队员', substitute: '替补' }

/** Teams that the players form themselves. */
export function useEventTeams({ event }: EventRecord, { registration }: Registration, { run }: PageActions) {
  const eventId = () => event.value?.id ?? 0
  const teamsQuery = reactive(
    useResource('event-teams', () => [eventId()], {
      enabled: () => Boolean(event.value?.self_service_teams && registration.value),
    }),
  )
  const teams = computed(() => teamsQuery.data.items)
  const myTeam = computed(() => teams.value.find(({ id }) => id === registration.value?.team_id) ?? null)

  function teamFull(members: number): boolean {
    const limit = event.value?.team_member_limit ?? 0
    return limit > 0 && members >= limit
  }

  return {
    teamsQuery,
    teams,
    myTeam,
    isCaptain: computed(() => myTeam.value !== null && registration.value?.role === 'captain'),
    roleText,
    teamFull,
    joinTeam: (teamId: number, role: 'member' | 'substitute') =>
      run(() => api.joinEventTeam({ id: eventId(), team_id: teamId, role }), '加入失败'),
    leaveTeam: () => run(() => api.leaveEventTeam(eventId()), '退出失败'),
    toggleLock: () =>
      run(() => api.updateEventTeam({ id: eventId(), is_locked: !myTeam.value?.is_locked }), '操作失败'),
  } satisfies Members
}

export type Teams = ReturnType<typeof useEventTeams>
