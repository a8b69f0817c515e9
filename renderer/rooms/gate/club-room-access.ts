import { computed } from 'vue'
// Imported directly, not through `api`: the gate is part of the first script, which would then contain the whole API
// facade.
import { isMembershipUsable } from '../../core/club-membership'
import { isClubStaff, onResourceChange } from '../../core/data'
import { useResource } from '../../core/resources'
import { useSession } from '../../core/session'
import { useNow } from '../../ui'

const ADMITTED = ['confirmed', 'checked_in']

/** Which rooms of a club the user may open: all as a member or staff, otherwise those of events that admitted them. */
export function useClubRoomAccess(clubId: () => number | null | undefined) {
  const { myClubs } = useSession()
  const id = computed(() => clubId() ?? 0)
  const membership = computed(() => myClubs.value.find(({ club_id }) => club_id === id.value))

  const now = useNow()

  const enabled = computed(() => id.value > 0 && !membership.value?.banned_at)
  const subscribed = computed(
    () => !!membership.value?.subscribed && isMembershipUsable(membership.value, now.value),
  )
  const eventOnly = computed(() => id.value > 0 && !subscribed.value && !isClubStaff(id.value))
  const asksRegistrations = computed(() => enabled.value && eventOnly.value)

  const events = useResource('room-events', () => [id.value], { enabled })
  const registrations = useResource('my-registrations', [], { enabled: asksRegistrations })

  const roomEvents = computed(() => {
    if (!enabled.value) return []
    if (!eventOnly.value) return events.data.value
    const admitted = registrations.data.value.filter(({ status }) => ADMITTED.includes(status))
    return events.data.value.filter((event) => admitted.some(({ event_id }) => event_id === event.id))
  })

  /** The resources that the view waits for. A disabled resource isn't among them: it would be `loading` for ever. */
  const asked = computed(() => [
    ...(enabled.value ? [events] : []),
    ...(asksRegistrations.value ? [registrations] : []),
  ])

  onResourceChange(['events', 'my-registrations'], () => enabled.value && events.refetch())

  return {
    subscribed,
    eventOnly,
    roomEvents,
    canCreateRoom: computed(() => enabled.value && (!eventOnly.value || roomEvents.value.length > 0)),
    loading: computed(() => asked.value.some(({ loading }) => loading.value)),
    error: computed(() => asked.value.map(({ errorText }) => errorText.value).find(Boolean) ?? ''),
    async refresh(): Promise<void> {
      await Promise.all(asked.value.map((resource) => resource.refetch()))
    },
  }
}
