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

/** Where a user may land although they hold a seat in a room: both tell how something ended that they paid or did. */
const resultPages = ['payment-result', 'realname-result']

/** How long a navigation waits for the list of events. The first one is waited for on the start screen. */
const FEATURED_ANSWER_MS = 3000

const coming = ref(false)
/** The user is on the way to another page. The server may take its time to let them in. */
export const pageComing = readonly(coming)

/** The sign-in page, which leads on to this page. */
const signInFor = ({ fullPath }: RouteLocationNormalized) => ({
  name: 'login',
  query: { redirect: fullPath },
})

function enterRoom(to: RouteLocationNormalized): Promise<boolean> {
  const { pwd } = to.query
  return gateRoomEntry(Number(to.params.id), typeof pwd === 'string' ? pwd : '')
}

/** Where the server doesn't say, the events page itself tells what is wrong. */
async function hasFeaturedEvents(): Promise<boolean> {
  const asked = fetchResource('events/featured', [])
  const outOfTime = new Promise<true>((resolve) => setTimeout(resolve, FEATURED_ANSWER_MS, true))
  return Promise.race([asked.then(({ items }) => items.length > 0).catch(() => true), outOfTime])
}

export function installGuards(router: Router): void {
  const { currentUser } = useSession()
  const { activeRoom } = useActiveRoom()
  let lastGuardUserId: number | null = null
  /** Where the latest navigation leads, whether or not it has arrived. */
  let newest: RouteLocationNormalized

  /** The first answer decides. A redirect comes through here again from the start. */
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
      // A refusal keeps the user on their page. At the start there is none, and the window would stay empty.
      if (!(await enterRoom(to))) return from.matched.length === 0 && to === newest ? '/' : false
      // The gate sold a membership and took the seat, but the checkout's return has overtaken this navigation.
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
    // The link to the page that is there asks no guard: who presses it stays. The join page goes on by itself.
    if (isNavigationFailure(failure, NavigationFailureType.duplicated)) {
      newest = to
      if (to.name !== 'join') abandonRoomEntry()
    }
    // One that a newer navigation overtook may end after it.
    if (to !== newest) return
    coming.value = false
    document.title = to.meta.title ? `${to.meta.title} · 沃斯拉` : '沃斯拉'
  })
}
