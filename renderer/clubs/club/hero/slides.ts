import type { Club } from '@vostrala/api/records/clubs'
import type { Event } from '@vostrala/api/records/events'

export type SpotlightSlide = { key: string; url: string; event?: undefined } | { key: string; event: Event }

/** The slides: first the club's banner, then its events. */
export const slidesOf = ({ banner_url }: Club, events: readonly Event[]): SpotlightSlide[] => [
  ...(banner_url ? [{ key: 'banner', url: banner_url }] : []),
  ...events.map((event) => ({ key: `event-${event.id}`, event })),
]
