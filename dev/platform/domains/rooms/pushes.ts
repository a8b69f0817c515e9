import { randomUUID } from 'node:crypto'
import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import type { Push } from '@vostrala/ws-protocol'
import type { World } from '../../world'
import type { Room } from '../../world/rooms'
import { memberIds } from './lookup'
import { roomMembers } from './records'

export function teamsSnapshot(room: Room): RoomTeamsSnapshot {
  return {
    revision: room.teams_revision,
    teams: room.teams,
    memberships: room.seats.map(({ user_id, team_id, team_revision }) => ({
      user_id,
      team_id,
      revision: team_revision,
    })),
  }
}

/** Tells a room's members and the lobby about changes. */
export function createRoomPushes(world: World) {
  const { hub } = world

  /** Tells everybody who is online that a room has changed, because lists show every room. */
  function lobby({ game, club_id }: Room) {
    hub.broadcast({ type: 'push.lobby', game, club_id })
  }

  return {
    lobby,
    /** Sends members and teams, which change together. The shared id tells clients to wait for the second push. */
    members(room: Room) {
      const teams_push_id = randomUUID()
      const members = roomMembers(world, room)
      hub.push(memberIds(room), {
        type: 'push.room.members',
        room_id: room.id,
        members,
        player_count: members.length,
        teams_push_id,
      })
      hub.push(memberIds(room), {
        type: 'push.room.teams',
        room_id: room.id,
        teams_push_id,
        ...teamsSnapshot(room),
      })
      lobby(room)
    },
    state(room: Room, fields: Omit<Push<'push.room.state'>, 'type' | 'room_id'>, to = memberIds(room)) {
      hub.push(to, { type: 'push.room.state', room_id: room.id, ...fields })
      lobby(room)
    },
    /** Tells the client of a user who has lost the seat to take the room's network down. */
    revoked(room: Room, userId: number) {
      hub.push(userId, { type: 'push.net.revoked', room_id: room.id })
    },
  }
}

export type RoomPushes = ReturnType<typeof createRoomPushes>
