import type { Event } from '@vostrala/api/records/events'

/** The club's banner, or one of its events. */
export type SpotlightSlide = { key: string; url: string; event?: undefined } | { key: string; event: Event }
