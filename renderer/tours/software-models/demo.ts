/*
 * Holds the sample records and the user's choices for one tour. The views take refs to the same
 * reactive object, so a choice made on one page is seen by the others, and `reset` writes into
 * that object instead of replacing it, which keeps those refs connected.
 */
import { computed, reactive, ref, shallowRef, toRefs } from 'vue'
import type { Router } from 'vue-router'
import { BUILDING_CLUB, demoClubs } from '../demo/clubs'
import { demoEvent } from '../demo/event'
import { demoGames } from '../demo/game'
import { demoTitle } from '../demo/growth'
import { demoLobbyRooms } from '../demo/room'
import type { TourWorld } from '../scope/world'

/**
 * A function, so that later choices can't alter the starting values.
 */
const firstChoices = () => ({
  keyword: '',
  lobbyGame: 'all',
  period: 'month',
  titleShown: false,
  clubId: BUILDING_CLUB,
})

/** The records and choices that all views of the tour through the client share. */
export function createSoftwareDemo(world: TourWorld) {
  // Shallow, because a deep ref would unwrap the router's `currentRoute`, and `path` needs its
  // `.value`.
  const router = shallowRef<Router | null>(null)
  const choices = reactive(firstChoices())
  return {
    ...toRefs(choices),
    world,
    router,
    path: computed(() => router.value?.currentRoute.value.path ?? '/lobby'),
    hasEvents: ref(false),
    clubs: demoClubs(),
    rooms: demoLobbyRooms(),
    games: demoGames(),
    event: demoEvent(),
    title: demoTitle(),
    reset: () => void Object.assign(choices, firstChoices()),
  }
}

export type SoftwareDemo = ReturnType<typeof createSoftwareDemo>
