/** A time from the server, or in milliseconds. 0 and an empty text mean that there is no time. */
type Time = string | number | null | undefined

function withFormat(options: Intl.DateTimeFormatOptions) {
  // Creating a formatter takes a hundred times longer than using it, so a new one is made only for a new time zone.
  let made: { formatter: Intl.DateTimeFormat; zoneOffset: number } | undefined
  return (time: Time): string => {
    const date = time ? new Date(time) : undefined
    if (!date || Number.isNaN(date.getTime())) return ''
    const zoneOffset = new Date().getTimezoneOffset()
    if (made?.zoneOffset !== zoneOffset)
      made = { formatter: new Intl.DateTimeFormat('zh-CN', options), zoneOffset }
    return made.formatter.format(date)
  }
}

const clock = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const

export const formatDate = withFormat({ year: 'numeric', month: 'numeric', day: 'numeric' })
export const formatMonthDayTime = withFormat({ month: 'numeric', day: 'numeric', ...clock })
export const formatTime = withFormat(clock)
export const formatDateTime = withFormat({
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  ...clock,
  second: '2-digit',
})

/** For check-in days and campaigns, which follow China's time wherever the user is. */
export const formatChinaDateTime = withFormat({
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  ...clock,
  timeZone: 'Asia/Shanghai',
})

/** Returns only the time for a moment of today, otherwise date and time. */
export const formatSmartTime = (time: Time, today = Date.now()): string =>
  formatDate(time) === formatDate(today) ? formatTime(time) : `${formatDate(time)} ${formatTime(time)}`.trim()

export const formatMoney = (cents: number | null | undefined, fallback = '—'): string =>
  cents == null ? fallback : `¥${(cents / 100).toFixed(2)}`
