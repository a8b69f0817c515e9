/** A time as the server sends it, or in milliseconds; 0 and the empty text mean that there is none. */
type Time = string | number | null | undefined

function withFormat(options: Intl.DateTimeFormatOptions) {
  // Making a formatter costs a hundred times what using it does. It keeps the time zone that it was made in.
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

/** Check-in days and campaigns run by China's clock, wherever the user is. */
export const formatChinaDateTime = withFormat({
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  ...clock,
  timeZone: 'Asia/Shanghai',
})

/** The time alone today, with its date on any other day. */
export const formatSmartTime = (time: Time, today = Date.now()): string =>
  formatDate(time) === formatDate(today) ? formatTime(time) : `${formatDate(time)} ${formatTime(time)}`.trim()

export const formatMoney = (cents: number | null | undefined, fallback = '—'): string =>
  cents == null ? fallback : `¥${(cents / 100).toFixed(2)}`
