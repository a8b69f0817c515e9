import type { PointsRange } from '@vostrala/api/records/rooms'
import { readAccountPref, writeAccountPref } from '../core/data'

/** The texts of the two input fields. An empty text means that there is no limit on this side. */
export interface PointsForm {
  min: string
  max: string
}

const MOST_POINTS = 2_147_483_647
/** `Number` alone would also accept "0x10". */
const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

export const emptyPointsForm = (): PointsForm => ({ min: '', max: '' })

export const pointsRangeForm = (range: Partial<PointsRange>): PointsForm => ({
  min: String(range.min_points ?? ''),
  max: String(range.max_points ?? ''),
})

function readBound(field: string): number | null {
  const text = field.trim()
  if (!text) return null
  return DECIMAL.test(text) ? Number(text) : NaN
}

const isBound = (bound: number | null) =>
  bound === null || (Number.isInteger(bound) && bound >= 0 && bound <= MOST_POINTS)

const refused = (error: string) => ({ range: { min_points: null, max_points: null }, error })

export function parsePointsRange(form: PointsForm): { range: PointsRange; error: string } {
  const min = readBound(form.min)
  const max = readBound(form.max)
  if (!isBound(min) || !isBound(max)) return refused(`积分需填写 0 到 ${MOST_POINTS} 之间的整数`)
  if (min !== null && max !== null && min > max) return refused('最低积分不能高于最高积分')
  return { range: { min_points: min, max_points: max }, error: '' }
}

export function pointsRangeLabel({ min_points: min, max_points: max }: Partial<PointsRange>): string {
  if (max != null) return `${min ?? 0}–${max} 分`
  return min == null ? '不限' : `${min} 分及以上`
}

const prefKey = (game: string) => `create-room.points.${game}`

/** The range with which this user last created a room for the game. */
export function loadPointsRange(
  userId: number | null | undefined,
  game: string | null | undefined,
): PointsForm {
  if (!game) return emptyPointsForm()
  try {
    const range: Partial<PointsRange> = JSON.parse(readAccountPref(userId, prefKey(game)) ?? '{}')
    const numeric = [range.min_points, range.max_points].every(
      (bound) => bound == null || typeof bound === 'number',
    )
    const form = pointsRangeForm(range)
    return numeric && !parsePointsRange(form).error ? form : emptyPointsForm()
  } catch {
    return emptyPointsForm()
  }
}

export function savePointsRange(
  userId: number | null | undefined,
  game: string | null | undefined,
  form: PointsForm,
): void {
  const { range, error } = parsePointsRange(form)
  if (game && !error) writeAccountPref(userId, prefKey(game), JSON.stringify(range))
}
