import { computed, ref, shallowRef } from 'vue'
import type { Router } from 'vue-router'
import { BUILDING_CLUB, demoClubs } from '../demo/clubs'
import { demoEvent } from '../demo/event'
import { demoGames } from '../demo/game'
import { demoTitle } from '../demo/growth'
import { demoLobbyRooms } from '../demo/room'
import type { TourWorld } from '../scope/world'

/** The records and choices that all views of the tour through the client share. */
export function createSoftwareDemo(world: TourWorld) {
  const router = shallowRef<Router | null>(null)
  const choices = {
    keyword: ref(''),
    lobbyGame: ref('all'),
    period: ref('month'),
    titleShown: ref(false),
    clubId: ref(BUILDING_CLUB),
  }
  return {
    ...choices,
    world,
    router,
    path: computed(() => router.value?.currentRoute.value.path ?? '/lobby'),
    hasEvents: ref(false),
    clubs: demoClubs(),
    rooms: demoLobbyRooms(),
    games: demoGames(),
    event: demoEvent(),
    title: demoTitle(),
    reset() {
      choices.keyword.value = ''
      choices.lobbyGame.value = 'all'
      choices.period.value = 'month'
      choices.titleShown.value = false
      choices.clubId.value = BUILDING_CLUB
    },
  }
}

export type SoftwareDemo = ReturnType<typeof createSoftwareDemo>
