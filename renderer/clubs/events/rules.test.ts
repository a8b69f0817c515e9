/*
 * Checks how an event's status, end and sign-up window become a phase and two texts, and how its
 * dates are printed. Every row of the table lays a few fields over one base event and is judged
 * against the fixed `now`, so the results don't depend on the day of the run.
 */
import { expect, test } from 'vitest'
import { eventDates, eventPhase, eventStatusText, featuredStatusText } from './rules'

const now = Date.parse('2026-03-10T12:00:00Z')
const at = (days: number) => new Date(now + days * 86_400_000).toISOString()
/**
 * Starts in ten days, outside the three days in which the featured text changes, and has no
 * sign-up window, so the phase is 'open' unless a row changes that.
 */
const event = { status: 'upcoming', starts_at: at(10), ends_at: at(12) }

// The last three columns are the phase, the status text and the featured text. Times equal to
// `now` pin the edges: a window that closes at `at(0)` is already closed.
test.each([
  ['no sign-up window', {}, 'open', '报名中', '报名中'],
  ['a window that is open', { enroll_starts_at: at(-1), enroll_ends_at: at(1) }, 'open', '报名中', '报名中'],
  ['a window that closes now', { enroll_ends_at: at(0) }, 'closed', '报名已截止', '报名已截止'],
  [
    'a start ahead and an end behind',
    { enroll_starts_at: at(1), enroll_ends_at: at(-1) },
    'upcoming',
    '筹备中',
    '筹备中',
  ],
  [
    'unreadable times',
    { starts_at: '?', ends_at: '', enroll_starts_at: '?', enroll_ends_at: '?' },
    'open',
    '报名中',
    '报名中',
  ],
  ['a start in three days', { starts_at: at(3) }, 'open', '报名中', '即将开始'],
  [
    'running, sign-up closed',
    { status: 'ongoing', starts_at: at(-1), enroll_ends_at: at(-2) },
    'closed',
    '进行中',
    '进行中',
  ],
  ['running, sign-up open', { status: 'ongoing', starts_at: at(-1) }, 'open', '报名中', '报名中'],
  [
    'running past its end',
    { status: 'ongoing', starts_at: at(-3), ends_at: at(0) },
    'ended',
    '已结束',
    '已结束',
  ],
  ['called off before its start', { status: 'ended', starts_at: at(1) }, 'ended', '已结束', '已结束'],
] as const)('%s', (_case, part, phase, status, featured) => {
  const it = { ...event, ...part }
  expect(eventPhase(it, now)).toBe(phase)
  expect(eventStatusText(it, now)).toBe(status)
  expect(featuredStatusText(it, now)).toBe(featured)
})

test('the dates of an event are those of the user’s own clock', () => {
  // Built from local date parts, because `eventDates` formats in the local zone too. A fixed UTC
  // time would fall on another day in some zones.
  const local = (day: number, hour: number) => new Date(2026, 0, day, hour).toISOString()
  expect(eventDates({ ...event, starts_at: local(9, 0), ends_at: local(11, 23) })).toBe('01.09 — 01.11')
  expect(eventDates({ ...event, starts_at: local(9, 0), ends_at: local(9, 23) })).toBe('01.09')
  expect(eventDates({ ...event, starts_at: local(9, 0), ends_at: '' })).toBe('01.09')
})
