import type { Event } from '@vostrala/api/records/events'

export type EventPhase = 'ended' | 'upcoming' | 'closed' | 'open'

type EventTimes = Pick<Event, 'status' | 'starts_at' | 'ends_at' | 'enroll_starts_at' | 'enroll_ends_at'>

const SOON_MS = 3 * 86_400_000

export const enrollPhaseText: Record<EventPhase, string> = {
  ended: '已结束',
  upcoming: '筹备中',
  closed: '报名已截止',
  open: '报名中',
}

/** Any other tier is shown as the server names it. */
export const eventTierText: Record<string, string> = {
  casual: '娱乐赛',
  ranked: '积分赛',
  major: '大型赛事',
  championship: '冠军赛',
}

/** Returns NaN for a missing or unreadable time. Every comparison with NaN is false. */
const msOf = (time: string | undefined) => (time ? Date.parse(time) : Number.NaN)

/** Returns 'open' if users can sign up, otherwise the reason why they can't. */
export function eventPhase(event: EventTimes, now = Date.now()): EventPhase {
  if (event.status === 'ended' || msOf(event.ends_at) <= now) return 'ended'
  if (msOf(event.enroll_starts_at) > now) return 'upcoming'
  if (msOf(event.enroll_ends_at) <= now) return 'closed'
  return 'open'
}

export function eventStatusText(event: EventTimes, now = Date.now()): string {
  const phase = eventPhase(event, now)
  const running = event.status === 'ongoing' && (phase === 'upcoming' || phase === 'closed')
  return running ? '进行中' : enrollPhaseText[phase]
}

/** The status on the events page: "即将开始" shortly before the start, otherwise the same as `eventStatusText`. */
export function featuredStatusText(event: EventTimes, now = Date.now()): string {
  const wait = msOf(event.starts_at) - now
  const soon = wait > 0 && wait <= SOON_MS && eventPhase(event, now) !== 'ended'
  return soon ? '即将开始' : eventStatusText(event, now)
}

const monthDay = new Intl.DateTimeFormat('en-US', { month: '2-digit', day: '2-digit' })

/** "01.09 — 01.11", or one date if the event starts and ends on the same day. */
export function eventDates({ starts_at, ends_at }: EventTimes): string {
  const days = [starts_at, ends_at]
    .filter((time) => !Number.isNaN(msOf(time)))
    .map((time) => monthDay.format(msOf(time)).replace('/', '.'))
  return [...new Set(days)].join(' — ')
}
