import { readonly, ref } from 'vue'
import {
  isNavigationFailure,
  NavigationFailureType,
  type RouteLocationNormalized,
  type RouteLocationRaw,
  type Router,
} from 'vue-router'
import { featureAllowsPath } from '../core/data'
import { addBreadcrumb } from '../core/errors'
import { fetchResource } from '../core/resources'
import { ensureSession, useSession } from '../core/session'
import { abandonRoomEntry, gateRoomEntry } from '../rooms'
import { useActiveRoom } from '../seat'

/** At the start, a user with a seat in a room is led to that room, unless one of these result pages is asked for. */
const resultPages = ['payment-result', 'realname-result']

/** How long a navigation waits for the list of events. Must be short, because the first page can't open earlier. */
const FEATURED_ANSWER_MS = 3000

const coming = ref(false)
/** True while another page is being opened. It may take long until the server lets the user in. */
export const pageComing = readonly(coming)

/** Returns the sign-in page, which afterwards leads to this page. */
const signInFor = ({ fullPath }: RouteLocationNormalized) => ({
  name: 'login',
  query: { redirect: fullPath },
})

function enterRoom(to: RouteLocationNormalized): Promise<boolean> {
  const { pwd } = to.query
  return gateRoomEntry(Number(to.params.id), typeof pwd === 'string' ? pwd : '')
}

/** Returns true if the server doesn't answer, because the events page then tells the user what is wrong. */
async function hasFeaturedEvents(): Promise<boolean> {
  const asked = fetchResource('events/featured', [])
  const outOfTime = new Promise<true>((resolve) => setTimeout(resolve, FEATURED_ANSWER_MS, true))
  return Promise.race([asked.then(({ items }) => items.length > 0).catch(() => true), outOfTime])
}

export function installGuards(router: Router): void {
  const { currentUser } = useSession()
  const { activeRoom } = useActiveRoom()
  let lastGuardUserId: number | null = null
  /** The target of the latest navigation, even if it hasn't been reached yet. */
  let newest: RouteLocationNormalized

  /** Decides whether a navigation may go on, or where it leads instead. A redirect runs through this guard again. */
  async function guard(
    to: RouteLocationNormalized,
    from: RouteLocationNormalized,
  ): Promise<RouteLocationRaw | boolean> {
    newest = to
    coming.value = true
    if (to.name !== 'room') abandonRoomEntry()
    if (!featureAllowsPath(to.path)) return '/'
    await ensureSession()
    const user = currentUser.value
    if (!user) {
      if (!to.meta.public) return signInFor(to)
      lastGuardUserId = null
      return true
    }

    if (user.id !== lastGuardUserId) {
      lastGuardUserId = user.id
      const room = activeRoom.value
      const isThere = to.name === 'room' && Number(to.params.id) === room?.id
      if (room && !isThere && !resultPages.includes(String(to.name)))
        return { name: 'room', params: { id: room.id }, replace: true }
    }

    if (to.name === 'room' && !(from.name === 'room' && from.params.id === to.params.id)) {
      // A user who isn't let in stays on the present page. At the start there is no such page yet, so '/' opens.
      if (!(await enterRoom(to))) return from.matched.length === 0 && to === newest ? '/' : false
      // The user has paid to get in. The payment's result page has replaced this navigation, so it starts again.
      if (newest.name === 'payment-result') void router.replace(to.fullPath)
    }
    if (to.name === 'events' && !(await hasFeaturedEvents())) return '/clubs'
    return to.name === 'login' ? '/events' : true
  }

  router.beforeEach(guard)
  // The session may have ended while the guard waited or the view loaded. The user must then sign in first.
  router.beforeResolve((to) => (to.meta.public || currentUser.value ? true : signInFor(to)))
  router.onError(() => (coming.value = false))
  // `afterEach` runs after every navigation, even if it was stopped.
  router.afterEach((to, _from, failure) => {
    addBreadcrumb('navigation', to.path)
    // A link to the current page runs no guard. The user wants to stay on this page, so an entry into a room that is
    // still under way is ended here. The join page is an exception, because it goes on to its room by itself.
    if (isNavigationFailure(failure, NavigationFailureType.duplicated)) {
      newest = to
      if (to.name !== 'join') abandonRoomEntry()
    }
    // A navigation that was replaced may end after the newer one, and must not change the title.
    if (to !== newest) return
    coming.value = false
    document.title = to.meta.title ? `${to.meta.title} · 沃斯拉` : '沃斯拉'
  })
}
