import { computed, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { useResource } from '../core/resources'
import { useMainLayout } from '../ui'
import { sideNavItems } from './side-nav-items'

export function useSideNavModel() {
  const route = useRoute()
  const router = useRouter()
  const featured = useResource('events/featured', [], { quiet: true })
  /** True only if the server has said that there are no events. During loading and after a failure, the link stays. */
  const withoutEvents = computed(
    () => featured.status.value === 'success' && featured.data.value.items.length === 0,
  )

  watch(
    () => withoutEvents.value && route.path === '/events',
    (nothingHere) => nothingHere && void router.replace('/clubs'),
    { immediate: true },
  )

  return {
    links: computed(() => sideNavItems.filter(({ to }) => to !== '/events' || !withoutEvents.value)),
    iconOnlyNav: useMainLayout().matches('down-sm'),
    isActive: (path: string) => route.path.startsWith(path),
  }
}
