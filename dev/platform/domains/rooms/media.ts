import type { MatchMediaStart, MatchMediaStatus, RoomMediaAvailability } from '@vostrala/api/records/voice'
import { signGrant, type MediaServer } from '../../../media'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { User } from '../../world/people'
import { findRoom, roomOf, seatOf } from './lookup'
import { mediaGrant, mediaIdentity, mediaUrl } from './media-server'

interface Publisher {
  userId: number
  channel: string
  stopped: boolean
}

/** Recordings of matches. */
export function roomMediaRoutes(world: World, api: Routes, media: MediaServer) {
  const publishers = new Map<number, Publisher>()

  const openMatch = (id: number | null) =>
    world.matches.find((match) => match.id === id && match.status !== 'finished')

  function ownPublisher(id: number, user: User): Publisher {
    const publisher = publishers.get(id)
    return publisher?.userId === user.id ? publisher : refuse(404, 'publisher_not_found', '录像不存在')
  }

  /** Returns the id of the user's running recording of this match, for a client that has missed the answer with it. */
  const runningPublisher = (user: User, channel: string) =>
    [...publishers].find(([, one]) => one.userId === user.id && one.channel === channel && !one.stopped)?.[0]

  const picturesArrive = ({ userId, channel }: Publisher) =>
    media
      .members()
      .filter((member) => member.identity === mediaIdentity(userId) && member.channel === channel)
      .some(({ tracks }) => tracks.some(({ kind, packets }) => kind === 'video' && packets > 0))

  api.signedIn('GET /rooms/{id}/media', (call, user): RoomMediaAvailability => {
    const room = findRoom(world, call.id())
    const match = seatOf(room, user.id) && openMatch(room.match_id)
    return { available: !!match, match_id: match?.id }
  })

  api.signedIn('POST /matches/{id}/media/start', (call, user): MatchMediaStart => {
    if (!openMatch(call.id())) refuse(404, 'match_not_found', '比赛不存在或已结束')
    if (roomOf(world, user.id)?.match_id !== call.id()) refuse(403, 'not_in_room', '你不在这场比赛的房间里')
    const channel = `match-${call.id()}`
    const publisher_id = runningPublisher(user, channel) ?? world.nextId()
    publishers.set(publisher_id, { userId: user.id, channel, stopped: false })
    const token = signGrant(mediaGrant(user, channel, true), world.clock.now())
    return { publisher_id, grant: { url: mediaUrl(call), token } }
  })

  api.signedIn('GET /media/publishers/{id}/status', (call, user): MatchMediaStatus => {
    const publisher = ownPublisher(call.id(), user)
    if (publisher.stopped) return { recording_status: 'ready' }
    return { recording_status: picturesArrive(publisher) ? 'recording' : 'starting' }
  })

  api.signedIn('POST /media/publishers/{id}/stop', (call, user) => {
    ownPublisher(call.id(), user).stopped = true
    return {}
  })
}
