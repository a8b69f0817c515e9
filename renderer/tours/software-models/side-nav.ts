/*
 * Builds the navigation from the client's real items, without the events link until `hasEvents` is
 * true.
 */
import { computed, ref } from 'vue'
import { sideNavItems } from '../../navigation'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

export const sideNav = ({ hasEvents, path }: SoftwareDemo): DemoMembers<'SideNav'> => ({
  links: computed(() => sideNavItems.filter(({ to }) => to !== '/events' || hasEvents.value)),
  // Compares the beginning, so '/events' stays active on an event's own page.
  isActive: (to: string) => path.value.startsWith(to),
  iconOnlyNav: ref(false),
})
