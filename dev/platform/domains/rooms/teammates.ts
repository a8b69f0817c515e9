import type { MediaServer } from '../../../media'
import { Call } from '../../http/call'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { Login } from '../../world/logins'
import { createRoom, simulatedQuality, type Room } from '../../world/rooms'
import { teammateOf, type Link } from '../../world/teammates'
import type { Entry } from './entry'
import { findRoom, roomOf, seatOf } from './lookup'
import { canSpeak, mediaGrant, voiceChannel } from './media-server'
import type { Voice } from './voice'

interface Parts {
  world: World
  api: Routes
  entry: Entry
  voice: Voice
  media: MediaServer
}

export type Teammates = ReturnType<typeof createTeammates>

/** Lets people without a client act in rooms. The platform treats their actions like a client's requests. */
export function createTeammates({ world, api, entry, voice, media }: Parts) {
  function person(userId: number) {
    const user = world.user(userId)
    if (!user) throw new Error(`no user ${userId}`)
    return user
  }

  function seated(userId: number) {
    const room = roomOf(world, userId)
    if (!room) throw new Error(`user ${userId} is in no room`)
    return { room, seat: seatOf(room, userId)! }
  }

  /** Calls a route of the API as this user, for example "POST /rooms/2001/lock". Throws if the platform refuses. */
  function call(userId: number, route: string, body: unknown = {}): unknown {
    const [method = '', path = ''] = route.split(' ')
    const found = api.find(method, path)
    if (!found) throw new Error(`no route ${route}`)
    const bytes = Buffer.from(JSON.stringify(body))
    const request = new Call(
      method,
      path,
      new URLSearchParams(),
      { 'content-type': 'application/json' },
      bytes,
      '',
    )
    request.params = found.params
    // An empty login is enough: only routes for the account and the sign-in read it, and teammates don't call these.
    return found.route.handler(request, person(userId), {} as Login)
  }

  const asHost = (roomId: number, action: string, body?: unknown) =>
    void call(findRoom(world, roomId).host_user_id, `POST /rooms/${roomId}/${action}`, body)

  return {
    call,
    /** Opens a room and enters it, without checking any rules. The teammate leaves any other room. */
    createRoom(userId: number, part: Partial<Room> = {}) {
      const room = createRoom(world.clock, world.nextId(), {
        title: `${person(userId).nickname}的房间`,
        game: world.games[0]!.code,
        host_user_id: userId,
        host_entered_at: world.clock.iso(),
        ...part,
      })
      world.rooms.set(room.id, room)
      entry.seat(room.id, userId)
      return { id: room.id, code: room.code }
    },
    /** Enters a room without checking any rules. The teammate leaves any other room. */
    join: entry.seat,
    leave: (userId: number) => entry.unseat(seated(userId).room.id, userId),
    /** The id of the room that a user is in. Null if there is none. */
    roomOf: (userId: number) => roomOf(world, userId)?.id ?? null,

    // These actions are done in the name of the room's host.
    kick: (roomId: number, userId: number, ban = false) => asHost(roomId, 'kick', { user_id: userId, ban }),
    mute: (roomId: number, userId: number, muted: boolean) =>
      asHost(roomId, 'voice/mute', { user_id: userId, muted }),
    dismiss: (roomId: number) => asHost(roomId, 'dismiss'),

    /** Changes a teammate's latency, loss or route. The next quality rows and the core's next sample show it. */
    setQuality(userId: number, change: Partial<Link>) {
      const { seat } = seated(userId)
      const usual = teammateOf(userId)
      if (!usual) throw new Error(`user ${userId} measures their own link`)
      seat.link = { ...usual, ...seat.link, ...change }
      seat.quality = simulatedQuality(seat.link.latencyMs, seat.link.lossPct)
    },

    /** Opens the microphone and hums in the team's channel, or falls silent. */
    async speak(userId: number, on = true) {
      const { room, seat } = seated(userId)
      const mic = canSpeak(room, seat)
      const channel = { channel_id: seat.team_id, channel_revision: seat.team_revision }
      if (seat.voice?.mic !== mic)
        voice.update(person(userId), { room_id: room.id, ...channel, mic, deaf: false })
      await media.speak(mediaGrant(person(userId), voiceChannel(room, seat), mic), on)
    },
  }
}
