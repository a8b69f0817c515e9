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

/** Pages that a user with a seat in a room may open first. They show the result of a payment or a verification. */
const resultPages = ['payment-result', 'realname-result']

/** How long a navigation waits for the list of events. During the first navigation, the user sees the start screen. */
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
      // A user who isn't let in stays on their page. At the start there is none yet, and the window would stay empty.
      if (!(await enterRoom(to))) return from.matched.length === 0 && to === newest ? '/' : false
      // The user has paid at the gate and has the seat, but the return from the checkout has replaced this navigation.
      if (newest.name === 'payment-result') void router.replace(to.fullPath)
    }
    if (to.name === 'events' && !(await hasFeaturedEvents())) return '/clubs'
    return to.name === 'login' ? '/events' : true
  }

  router.beforeEach(guard)
  // The session may have ended while the guard waited or the view loaded.
  router.beforeResolve((to) => (to.meta.public || currentUser.value ? true : signInFor(to)))
  router.onError(() => (coming.value = false))
  // Runs for stopped navigations too.
  router.afterEach((to, _from, failure) => {
    addBreadcrumb('navigation', to.path)
    // No guard runs for a link to the current page. A user who presses such a link stays there, so a room is no longer
    // entered. The join page is an exception, because it goes on to its room by itself.
    if (isNavigationFailure(failure, NavigationFailureType.duplicated)) {
      newest = to
      if (to.name !== 'join') abandonRoomEntry()
    }
    // A navigation that was replaced by a newer one may end after it.
    if (to !== newest) return
    coming.value = false
    document.title = to.meta.title ? `${to.meta.title} · 沃斯拉` : '沃斯拉'
  })
}
