/*
 * Provides a router and its current route under vue-router's own injection keys, so that
 * `useRoute` and `RouterLink` below the caller follow it.
 */
import { provide, shallowReactive } from 'vue'
import {
  routeLocationKey,
  routerKey,
  routerViewLocationKey,
  type RouteLocationNormalizedLoaded,
  type Router,
} from 'vue-router'

/** The calling component's subtree sees this router in place of the application's. */
export function provideTeachingRouter(router: Router): void {
  const { currentRoute } = router
  const route = {} as RouteLocationNormalizedLoaded
  // The getters read `currentRoute` at each access, so this one object stays right after
  // navigation.
  for (const key of Object.keys(currentRoute.value) as (keyof RouteLocationNormalizedLoaded)[])
    Object.defineProperty(route, key, { get: () => currentRoute.value[key], enumerable: true })
  provide(routerKey, router)
  provide(routeLocationKey, shallowReactive(route))
  provide(routerViewLocationKey, currentRoute)
}
