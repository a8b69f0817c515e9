/*
 * Builds the members of the demo clubs page. The chosen club is the demo's shared `clubId`, which
 * `openClub` writes and `selected` follows, so a reset of the demo reaches this page too. The
 * flags and lists are refs made anew for each call.
 */
import { computed, ref } from 'vue'
import { refused } from '../scope/guards'
import { answeredQuery } from '../scope/look-alikes'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

export function clubsView(demo: SoftwareDemo): DemoMembers<'ClubsView'> {
  const { clubs, clubId, rooms, world } = demo
  // An id that matches no club falls back to the first one, so the list must have at least one
  // entry.
  const selected = computed(() => clubs.find(({ id }) => id === clubId.value) ?? clubs[0]!)

  // `clubRooms` reads `selected` once, while the model is built, so its rooms keep that club's id
  // until the next model.
  return {
    showClubRail: ref(true),
    railClubs: ref(clubs),
    clubId,
    selected,
    openClub: world.guarded((id: number) => void (clubId.value = id)),
    detailQuery: answeredQuery(),

    subscribed: ref(true),
    joinedClub: ref({ subscribed: true }),
    expiresAt: ref(''),
    banned: ref(false),
    pricing: ref(null),
    openingService: ref(false),
    openingChannel: ref(false),
    openChannel: world.guarded(() => void (world.state.chatOpen.value = true)),

    canCreateRoom: ref(true),
    clubRooms: ref(rooms.map((room) => ({ ...room, club_id: selected.value.id }))),
    roomsLoading: ref(false),
    roomsQuery: answeredQuery(),

    clubEvents: ref([]),
    eventsLoading: ref(false),
    eventsQuery: answeredQuery(),
    openEvent: refused,

    clubGatherings: ref([]),
    gatheringsLoading: ref(false),
    gatheringsQuery: answeredQuery(),
    refreshingGatherings: ref(false),
    gatheringAction: ref(0),
    sharingGathering: ref(0),
    shareGathering() {},
  }
}
