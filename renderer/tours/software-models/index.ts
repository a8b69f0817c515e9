/*
 * Joins the members that the views have in common with those of the requested view. One demo is
 * created for each call of `createSoftwareTeaching`, and each call of `models` builds a new model
 * over it. Shared choices therefore last from view to view until `reset`, while refs made inside a
 * view's function start afresh.
 */
import { ref } from 'vue'
import { formatDate, formatMoney, formatMonthDayTime } from '../../core/format'
import { pointDelta, points, pointText } from '../../people'
import type { TeachingContext } from '../../teaching'
import type { TeachingView } from '../../teaching/schemas'
import { GAME_NAME } from '../demo/game'
import type { SoftwareTeaching, TourWorld } from '../scope/world'
import { clubsView } from './clubs-view'
import { createSoftwareDemo, type SoftwareDemo } from './demo'
import { eventDetailView } from './event-detail-view'
import { eventsView } from './events-view'
import { growthView } from './growth-view'
import { leaderboardView } from './leaderboard-view'
import { lobbyView } from './lobby-view'
import { playerDialog } from './player-dialog'
import { roomList } from './room-list'
import { sideNav } from './side-nav'

type SoftwareLayer = (demo: SoftwareDemo, props: TeachingContext['props']) => Record<string, unknown>

/**
 * Partial, because teaching views without an entry get an empty object from `models`.
 */
const layers: Partial<Record<TeachingView, SoftwareLayer>> = {
  ClubsView: clubsView,
  EventDetailView: eventDetailView,
  EventsView: eventsView,
  GrowthView: growthView,
  LeaderboardView: leaderboardView,
  LobbyView: lobbyView,
  PlayerDialog: playerDialog,
  RoomList: roomList,
  SideNav: sideNav,
}

/**
 * `router.value` is read while a model is built, so the router has to be set before that.
 */
const commonMembers = ({ router }: SoftwareDemo) => ({
  loading: ref(false),
  error: ref(''),
  points,
  pointDelta,
  pointText,
  date: formatDate,
  dateTime: formatMonthDayTime,
  money: formatMoney,
  // Rounds down to full hours: 1440 minutes give 24, and 59 give 0.
  hours: (minutes: number) => `${Math.floor(minutes / 60)} 小时`,
  gameName: () => GAME_NAME,
  router: router.value,
  activeRoom: ref(null),
})

export function createSoftwareTeaching(world: TourWorld): SoftwareTeaching {
  const demo = createSoftwareDemo(world)
  return {
    router: demo.router,
    hasEvents: demo.hasEvents,
    models(view, props) {
      const layer = layers[view]
      // The view's own members come last, so they win over common ones of the same name.
      return layer ? { ...commonMembers(demo), ...layer(demo, props) } : {}
    },
    club: (clubId) => demo.clubs.find(({ id }) => id === clubId),
    reset: demo.reset,
  }
}
