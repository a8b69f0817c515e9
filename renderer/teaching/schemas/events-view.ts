/*
 * Lists what the events view takes from its model, fields with starting values and actions by
 * name.
 */
import { defineSchema } from './schema'

/**
 * Only the two carousel flags start as false.
 */
export const eventsView = defineSchema({
  fields: {
    carouselFocused: false,
    carouselHovered: false,
    error: null,
    eventDetail: null,
    events: null,
    loading: null,
    selectedBackdrop: null,
    selectedEvent: null,
    swipe: null,
    touchCapable: null,
  },
  actions: [
    'dateRange',
    'endSwipe',
    'eventTierText',
    'leaveCarousel',
    'selectEvent',
    'session',
    'startSwipe',
    'statusText',
    'swipeWithTrackpad',
  ],
})
