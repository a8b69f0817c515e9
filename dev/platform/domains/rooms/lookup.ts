import { refuse } from '../../http/refusal'
import type { World } from '../../world'
import type { User } from '../../world/people'
import type { Room, Seat } from '../../world/rooms'

/** The open room that the user is in. */
export function roomOf(world: World, userId: number): Room | undefined {
  return [...world.rooms.values()].find((room) => !room.closed && seatOf(room, userId))
}

export const seatOf = (room: Room, userId: number): Seat | undefined =>
  room.seats.find((seat) => seat.user_id === userId)

export const memberIds = (room: Room) => room.seats.map((seat) => seat.user_id)

export function findRoom(world: World, id: number): Room {
  return world.rooms.get(id) ?? refuse(404, 'room_not_found', '房间不存在')
}

/** Returns the room and the user's seat. Refuses if the room is closed, or if the user isn't in it. */
export function seatedRoom(world: World, id: number, user: User): { room: Room; seat: Seat } {
  const room = findRoom(world, id)
  if (room.closed) refuse(409, 'room_closed', '房间已解散')
  const seat = seatOf(room, user.id)
  return seat ? { room, seat } : refuse(403, 'not_in_room', '你不在这间房里')
}

export function hostedRoom(world: World, id: number, user: User): Room {
  const room = findRoom(world, id)
  if (room.closed) refuse(409, 'room_closed', '房间已解散')
  return room.host_user_id === user.id ? room : refuse(403, 'not_host', '只有房主可以这样做')
}
