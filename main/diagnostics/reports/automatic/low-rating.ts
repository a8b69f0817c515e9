/*
 * Checks a rating field by field and copies it into a new object, or returns null. Validation
 * comes first, so a comment can't carry a malformed rating through.
 */
import type { LowRatingReport } from '../../../../bridge'
import { isId, isRecord, isText } from '../../../ipc/read'

/**
 * Null means not rated and is valid; 0, 6 and 2.5 are not.
 */
const isScore = (value: unknown): value is number | null =>
  value === null || (Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 5)
const isLatency = (value: unknown): value is number | null =>
  value === null || (typeof value === 'number' && Number.isFinite(value) && value >= 0)
const isDate = (value: unknown): value is string =>
  isText(value) && value.length <= 48 && !Number.isNaN(Date.parse(value))

/** Reads the rating of a room from a page. Null: it isn't valid, or it is good and has no comment. */
export function readLowRating(value: unknown): LowRatingReport | null {
  if (!isRecord(value)) return null
  // The defaults turn a missing score into null. `latencyMs` has none, so leaving it out makes the
  // rating invalid.
  const { ratingId, roomId, score = null, networkScore = null, linkMode, latencyMs } = value
  const { hasComment, voiceScore, submittedAt } = value
  if (!isId(ratingId) || !isId(roomId) || !isScore(score) || !isScore(networkScore)) return null
  if (!isText(linkMode) || !/^[\w-]{0,32}$/.test(linkMode) || !isLatency(latencyMs)) return null
  if (hasComment !== undefined && typeof hasComment !== 'boolean') return null
  if (voiceScore !== undefined && !isScore(voiceScore)) return null
  if (submittedAt !== undefined && !isDate(submittedAt)) return null

  // The limits differ: a network score of 4 is low, but a score of 3 isn't.
  const isLow = score === 1 || score === 2 || (networkScore !== null && networkScore < 5)
  if (!isLow && !hasComment) return null
  // Unknown fields are left behind, and absent optional ones stay absent.
  return {
    ratingId,
    roomId,
    score,
    networkScore,
    linkMode,
    latencyMs,
    ...(hasComment !== undefined && { hasComment }),
    ...(voiceScore !== undefined && { voiceScore }),
    ...(submittedAt !== undefined && { submittedAt }),
  }
}
