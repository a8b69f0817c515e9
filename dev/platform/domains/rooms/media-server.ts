import { createMediaServer, MEDIA_PATH, type Grant } from '../../../media'
import type { Call } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { User } from '../../world/people'
import type { Room, Seat } from '../../world/rooms'
import { roomOf, seatOf } from './lookup'

/** The media server's address. It lies below this server's origin, because the page may not connect to any other. */
export const mediaUrl = (call: Call) => call.origin.replace(/^http/, 'ws') + MEDIA_PATH

export const mediaIdentity = (userId: number) => `u-${userId}`

export const mediaGrant = (user: User, channel: string, canPublish: boolean): Grant => ({
  identity: mediaIdentity(user.id),
  name: user.nickname,
  channel,
  canPublish,
})

export const voiceChannel = (room: Room, seat: Seat) => `room-${room.id}-${seat.team_id}`

export function canSpeak(room: Room, seat: Seat): boolean {
  const byPolicy = !room.voice_mute_all || room.voice_allow_unmute
  return seat.user_id === room.host_user_id || (byPolicy && !seat.voice_muted)
}

/** Starts the media server. The platform decides who may enter which channel, and who may speak there. */
export function startMediaServer(world: World, site: Routes) {
  const media = createMediaServer({
    now: world.clock.now,
    log: world.log,
    rights(channel, identity) {
      if (channel.startsWith('match-')) return { canPublish: true }
      const userId = Number(identity.replace('u-', ''))
      const room = roomOf(world, userId)
      const seat = room && seatOf(room, userId)
      return seat && voiceChannel(room, seat) === channel ? { canPublish: canSpeak(room, seat) } : null
    },
  })
  site.open(`GET ${MEDIA_PATH}/rtc/validate`, (call) =>
    media.admits(call.query) ? {} : refuse(401, 'unauthorized', 'invalid token'),
  )
  return media
}
