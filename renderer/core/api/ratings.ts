import type { RoomRating, RoomRatingRequest } from '@vostrala/api/records/rooms'
import { bridge } from '../bridge'
import { communityApi } from './families'
import { defineMutation } from './mutation'

export const listPendingRatings = async () =>
  (await communityApi.pendingRatings({ auto_prompt: true })).items ?? []

/** After a bad rating, starts diagnostics on this machine while the traces of the stay are fresh. */
function reportLowRating(rating: RoomRating): void {
  const { score, network_score: network = null, comment } = rating
  const hasComment = typeof comment === 'string' && comment.trim() !== ''
  const low = score === 1 || score === 2 || (network !== null && network >= 1 && network < 5)
  if (!low && !hasComment) return
  bridge().app.reportLowRating({
    ratingId: rating.id,
    roomId: rating.room_id,
    score,
    networkScore: network,
    linkMode: rating.link_mode,
    latencyMs: rating.latency_ms,
    hasComment,
    voiceScore: rating.voice_score ?? null,
    ...(typeof rating.created_at === 'string' && { submittedAt: rating.created_at }),
  })
}

export const rateRoom = defineMutation({
  send: ({
    roomId,
    ...rating
  }: { roomId: number } & Partial<RoomRatingRequest>): Promise<RoomRating | null> =>
    communityApi.rateRoom(roomId, {
      score: rating.score,
      comment: rating.comment ?? '',
      link_mode: rating.link_mode ?? '',
      latency_ms: rating.latency_ms ?? null,
      voice_score: rating.voice_score ?? null,
      network_score: rating.network_score ?? null,
    }),
  invalidates: ['player-card', 'rooms', 'pending-ratings'],
  // A rating sent twice would count twice. After a lost answer its id is unknown, so no diagnostics can be started.
  effect: async ({ roomId }) =>
    (await listPendingRatings()).some(({ room_id }) => room_id === roomId) ? null : { answer: null },
  after: (rating) => rating && reportLowRating(rating),
})
