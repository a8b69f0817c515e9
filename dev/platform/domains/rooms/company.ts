import type { World } from '../../world'
import { SECOND } from '../../world/clock'
import type { Room } from '../../world/rooms'
import { teammateOf, teammates as everybody } from '../../world/teammates'
import { isBlockedBetween } from '../social'
import { memberIds, roomOf, seatOf } from './lookup'
import { pointsError } from './records'
import type { Teammates } from './teammates'

/** Strangers join an open room until it has this many members. */
const COMPANY = 4

const anyOf = <T>(list: readonly T[]): T | undefined => list[Math.floor(Math.random() * list.length)]

/** Lets teammates join, speak and change their latency by themselves, in rooms where a client is online. */
export function keepCompany(world: World, teammates: Teammates) {
  const visited = () =>
    [...world.rooms.values()].filter((room) => memberIds(room).some((id) => world.hub.isOnline(id)))
  const teammatesIn = (room: Room) => memberIds(room).filter(teammateOf)
  const hasPlace = (room: Room) => !room.closed && !room.locked && room.seats.length < room.max_players
  /** Whether the host's rules admit this user. They are checked here because `teammates.join` ignores all rules. */
  const admits = (room: Room, id: number) =>
    !room.departures.some(({ user_id, banned }) => user_id === id && banned) &&
    !isBlockedBetween(world, id, room.host_user_id) &&
    !pointsError(room, world.user(id)!)

  /** Returns a random teammate who may join: one without a room, or a guest in a room where no client is online. */
  function findStranger(room: Room) {
    const ids = everybody.map(({ userId }) => userId)
    const isNew = (id: number) => !room.departures.some(({ user_id }) => user_id === id)
    const isSpare = (id: number) => {
      const own = roomOf(world, id)
      return !own || (own.host_user_id !== id && !visited().includes(own))
    }
    return anyOf(ids.filter((id) => isNew(id) && admits(room, id) && isSpare(id)))
  }

  world.life.nowAndThen(8 * SECOND, 20 * SECOND, () => {
    for (const room of visited()) {
      if (!hasPlace(room) || room.password || room.event_id || room.seats.length >= COMPANY) continue
      const stranger = findStranger(room)
      if (stranger) teammates.join(room.id, stranger)
    }
  })

  world.life.nowAndThen(10 * SECOND, 25 * SECOND, () => {
    const speaker = anyOf(visited().flatMap(teammatesIn))
    if (!speaker) return
    const say = (on: boolean) => void teammates.speak(speaker, on).catch(() => {})
    say(true)
    world.life.later(1.5 * SECOND, 3.5 * SECOND, () => say(false))
  })

  world.life.nowAndThen(4 * SECOND, 8 * SECOND, () => {
    for (const userId of visited().flatMap(teammatesIn)) {
      const latencyMs = Math.round(teammateOf(userId)!.latencyMs * (0.85 + Math.random() * 0.4))
      teammates.setQuality(userId, { latencyMs })
    }
  })

  return {
    /** Lets an invited teammate join the room after a moment. */
    invited(room: Room, userId: number) {
      if (!teammateOf(userId)) return
      world.life.later(3 * SECOND, 7 * SECOND, () => {
        if (hasPlace(room) && admits(room, userId) && !seatOf(room, userId)) teammates.join(room.id, userId)
      })
    },
  }
}
