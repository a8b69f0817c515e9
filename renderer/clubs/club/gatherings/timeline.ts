import type { ClubGathering } from '@vostrala/api/records/clubs'

const startOfDay = (time: number, days = 0) => {
  const date = new Date(time)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime()
}

function dayLabel(day: number, now: number): string {
  if (day === startOfDay(now)) return '今天'
  if (day === startOfDay(now, 1)) return '明天'
  const date = new Date(day)
  return `${date.getMonth() + 1}/${date.getDate()}`
}

/** Sorts gatherings by start time. `day` names the day for the first gathering of each day, and is empty for others. */
export function timeline(gatherings: readonly ClubGathering[], now = Date.now()) {
  const sorted = gatherings
    .map((gathering) => ({ gathering, start: Date.parse(gathering.starts_at) }))
    .sort((one, other) => one.start - other.start || one.gathering.id - other.gathering.id)
  let last = 0
  return sorted.map(({ gathering, start }) => {
    const day = startOfDay(start)
    const isFirst = day !== last
    last = day
    return { gathering, day: isFirst ? dayLabel(day, now) : '' }
  })
}
