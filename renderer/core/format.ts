/** A time as the server sends it, or in milliseconds; 0 and the empty text mean that there is none. */
type Time = string | number | null | undefined

const withFormat =
  (options: Intl.DateTimeFormatOptions) =>
  (time: Time): string => {
    const date = time ? new Date(time) : undefined
    return date && !Number.isNaN(date.getTime()) ? date.toLocaleString('zh-CN', options) : ''
  }

const clock = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const

export const formatDate = withFormat({ year: 'numeric', month: 'numeric', day: 'numeric' })
export const formatMonthDayTime = withFormat({ month: 'numeric', day: 'numeric', ...clock })
export const formatTime = withFormat(clock)

/** Check-in days and campaigns run by China's clock, wherever the user is. */
export const formatChinaDateTime = withFormat({
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  ...clock,
  timeZone: 'Asia/Shanghai',
})

/** The time alone today, with its date on any other day. */
export const formatSmartTime = (time: Time): string =>
  formatDate(time) === formatDate(Date.now())
    ? formatTime(time)
    : `${formatDate(time)} ${formatTime(time)}`.trim()

export const formatMoney = (cents: number | null | undefined, fallback = '—'): string =>
  cents == null ? fallback : `¥${(cents / 100).toFixed(2)}`
