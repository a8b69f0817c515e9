import type { CheckinStatus } from '@vostrala/api/records/clubs'

// These dates have no time of day. They are computed in UTC, so that they are the same in every time zone.

export interface CalendarDay {
  /** YYYY-MM-DD. */
  date: string
  number: number
  checked: boolean
  today: boolean
}

const firstDay = (month: string) => new Date(`${month}-01T00:00:00Z`)

/** How many cells of the calendar stay empty before the first day of the month. Weeks begin on Sunday. */
export const leadingBlanks = (month: string) => firstDay(month).getUTCDay() || 0

export function monthDays({ days, today }: CheckinStatus, month: string): CalendarDay[] {
  const last = firstDay(month)
  last.setUTCMonth(last.getUTCMonth() + 1, 0)
  return Array.from({ length: last.getUTCDate() }, (_, index) => {
    const date = `${month}-${String(index + 1).padStart(2, '0')}`
    return { date, number: index + 1, checked: days.includes(date), today: date === today }
  })
}

/** Returns the group of days that contains today. The groups are days 1 to 7, 8 to 14 and so on. */
export function weekOfToday(status: CheckinStatus): CalendarDay[] {
  const start = Math.floor((Number(status.today.slice(8)) - 1) / 7) * 7
  return monthDays(status, status.today.slice(0, 7)).slice(start, start + 7)
}

/** Returns when the next check-in day begins, in ms since 1970. Check-in days begin at midnight in China. */
export const nextDayStart = (today: string) => Date.parse(`${today}T00:00:00+08:00`) + 86_400_000
