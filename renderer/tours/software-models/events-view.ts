/*
 * Supplies the events page with the one demo event, which is both the whole list and the
 * selection.
 */
import { ref } from 'vue'
import { eventCover } from '../demo/pictures'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

export const eventsView = ({ event }: SoftwareDemo): DemoMembers<'EventsView'> => ({
  events: ref([event]),
  selectedEvent: ref(event),
  selectedBackdrop: ref(`url(${JSON.stringify(eventCover)})`),
  eventTierText: { casual: '休闲活动' },
  statusText: () => '报名中',
  dateRange: () => '11.07',
  touchCapable: ref(false),
  // With one event there is nothing to swipe to.
  swipeWithTrackpad() {},
  startSwipe() {},
  endSwipe() {},
  leaveCarousel() {},
})
