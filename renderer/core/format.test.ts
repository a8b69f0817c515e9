import { afterEach, expect, test, vi } from 'vitest'
import {
  formatChinaDateTime,
  formatDate,
  formatMoney,
  formatMonthDayTime,
  formatSmartTime,
  formatTime,
} from './format'

afterEach(() => void vi.useRealTimers())

const at = (day: number, hour: number, minute: number) => new Date(2026, 2, day, hour, minute).getTime()

test.each([
  [formatDate, at(7, 9, 5), '2026/3/7'],
  [formatMonthDayTime, at(7, 9, 5), '3/7 09:05'],
  [formatTime, at(7, 0, 5), '00:05'],
  [formatSmartTime, at(7, 9, 5), '09:05'],
  [formatSmartTime, at(6, 23, 59), '2026/3/6 23:59'],
  [formatChinaDateTime, '2026-03-06T16:05:00Z', '2026/03/07 00:05'],
  [formatSmartTime, 0, ''],
  [formatDate, 0, ''],
  [formatTime, null, ''],
  [formatDate, 'soon', ''],
])('%o of %s is "%s"', (format, time, text) => {
  vi.useFakeTimers({ now: at(7, 12, 0) })
  expect(format(time)).toBe(text)
})

test('money has two decimals, or a word when there is none', () => {
  expect([250, 0, -150, null].map((cents) => formatMoney(cents))).toEqual(['¥2.50', '¥0.00', '¥-1.50', '—'])
  expect(formatMoney(undefined, '免费')).toBe('免费')
})
