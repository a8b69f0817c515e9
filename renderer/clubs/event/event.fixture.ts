import type { Event, EventMatch } from '@vostrala/api/records/events'
import { at, DAY } from '../../core/api/served-page.fixture'

/** For tests: an event that takes sign-ups. */
export const eventOf = (fields: Partial<Event> = {}) =>
  ({
    id: 5,
    slug: 'cup',
    title: '冬季杯',
    game: 'blocks',
    description: '盖一座城',
    rules: '',
    starts_at: at(DAY),
    ends_at: at(2 * DAY),
    status: 'upcoming',
    club_id: null,
    registration_count: 3,
    capacity: 0,
    self_service_teams: false,
    team_member_limit: 0,
    ...fields,
  }) as Event

/** A match between teams 1 and 2. */
export const matchOf = (id: number, fields: Partial<EventMatch> = {}): EventMatch => ({
  id,
  stage_id: 1,
  bracket: 'main',
  round: 1,
  ordinal: id,
  status: 'pending',
  home_team_id: 1,
  away_team_id: 2,
  winner_team_id: null,
  home_name: '红',
  away_name: '蓝',
  home_score: 0,
  away_score: 0,
  ...fields,
})
