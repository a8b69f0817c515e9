import type { PendingRating } from '@vostrala/api/records/rooms'
import { readStored, writeStored } from '../../core/stored'

const SKIP_MS = 86_400_000
const FRESH_MS = 3_600_000

/** The time at which the user declined to rate a room, by the room's id. */
type RatingSkips = Record<string, number>

const keyOf = (userId: number) => `vsl.rating-prompt.skipped.${userId}`

export function loadRatingSkips(userId: number, now: number): RatingSkips {
  try {
    const stored = Object.entries(JSON.parse(readStored(keyOf(userId)) ?? '{}') as object)
    return Object.fromEntries(stored.filter(([, time]) => typeof time === 'number' && now - time < SKIP_MS))
  } catch {
    return {}
  }
}

export const saveRatingSkips = (userId: number, skips: RatingSkips): void =>
  writeStored(keyOf(userId), JSON.stringify(skips))

export const mergeRatingSkips = (
  skips: RatingSkips,
  items: readonly PendingRating[],
  now: number,
): RatingSkips => ({ ...skips, ...Object.fromEntries(items.map((item) => [item.room_id, now])) })

/** The stays that are fresh enough to ask about, without those that the user didn't want to rate. */
export const promptableRatings = (
  items: readonly PendingRating[],
  skips: RatingSkips,
  now: number,
): PendingRating[] =>
  items.filter(({ room_id, left_at }) => !(room_id in skips) && now - Date.parse(left_at) <= FRESH_MS)
