/*
 * Gives the club page its events: it loads the `events` list while the page is shown, keeps those
 * of the current club, and opens the detail page of one.
 */
import type { Event } from '@vostrala/api/records/events'
import { computed, reactive } from 'vue'
import { useResource } from '../../../core/resources'
import { useWorkspace } from '../../../core/workspace'
import type { ClubPage } from './club-page'
import type { ClubsMembers } from './members'

const twoDigits = (count: number) => String(count).padStart(2, '0')

export function useClubEvents({ clubId, shown, router }: ClubPage) {
  const events = useResource('events', [], { enabled: shown })
  return {
    eventsQuery: reactive(events),
    eventsLoading: events.loading,
    clubEvents: computed(() => events.data.value.items.filter(({ club_id }) => club_id === clubId.value)),
    // `getMonth` counts from 0, so a time in March gives 2 + 1 and then '03月', in the machine's
    // time zone.
    eventMonth: (time: string) => `${twoDigits(new Date(time).getMonth() + 1)}月`,
    eventDay: (time: string) => twoDigits(new Date(time).getDate()),
    openEvent({ id, slug }: Event) {
      // The route carries only the slug, so the id is handed over through the workspace.
      useWorkspace().selectedEvent = id
      return router.push({ name: 'event-detail', params: { slug } })
    },
  } satisfies ClubsMembers
}
