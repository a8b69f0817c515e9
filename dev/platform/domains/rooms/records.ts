/*
 * Turns rooms, matches and users from the world into the records that the API sends. Lists and the
 * detail view share one base of fields, and each adds its own: lists get the host's title and the
 * experience in the room, the detail gets members, settings and the current match. The viewer
 * shapes the result, because the join error, the notice and a match's `mine` depend on who is
 * asking. Users, clubs and matches that can't be found turn into empty texts, null or skipped
 * entries, so a record can still be built.
 */
import type { RoomDetail, RoomMatch, RoomMember, RoomSummary } from '@vostrala/api/records/rooms'
import type { World } from '../../world'
import type { Match } from '../../world/matches'
import type { User } from '../../world/people'
import type { Room } from '../../world/rooms'
import { gameExp, titleFields } from '../person'
import { cloudReference } from './cloud'
import { seatOf } from './lookup'

/** Says why a user's points don't fit the room's limits. Empty if they fit. */
export function pointsError(room: Room, user: User): string {
  // Sixty experience make one point and the rest is dropped. With 7,199 experience a user has 119
  // points and fails a minimum of 120; with 7,200 they pass.
  const points = Math.floor(gameExp(user, room.game) / 60)
  // Null means no limit on that side, while 0 is a real limit. Both ends are inclusive: with
  // limits of 100 and 200, users with exactly 100 or 200 points fit.
  if (room.min_points !== null && points < room.min_points)
    return `需要 ${room.min_points} 积分，你有 ${points}`
  if (room.max_points !== null && points > room.max_points)
    return `上限 ${room.max_points} 积分，你有 ${points}`
  return ''
}

export function roomMatch(world: World, match: Match, user: User): RoomMatch {
  // A side whose team isn't decided yet has a null id and gets an empty name.
  const team = (id: number | null) => world.teams.find((entry) => entry.id === id)?.name ?? ''
  // The viewer's registration for this event decides `mine`. The check for a team id there
  // matters: without it, a null team would equal a side that is still null, and the match would
  // count as the viewer's.
  const registration = world.registrations.find(
    (entry) => entry.event_id === match.event_id && entry.user_id === user.id,
  )
  // Closed rooms are skipped, so a match whose room has closed can be shown as free again.
  const bound = [...world.rooms.values()].find((room) => room.match_id === match.id && !room.closed)
  return {
    id: match.id,
    status: match.status,
    mine: !!registration?.team_id && [match.home_team_id, match.away_team_id].includes(registration.team_id),
    bound_room_id: bound?.id ?? null,
    stage_name: match.stage_name,
    home_name: team(match.home_team_id),
    away_name: team(match.away_team_id),
    home_score: match.home_score,
    away_score: match.away_score,
    next_match_id: match.next_match_id,
  }
}

/**
 * Somebody who already has a seat gets no join error, even if their points no longer fit the
 * limits.
 */
function commonFields(world: World, room: Room, viewer: User) {
  const { id, code, title, game, club_id, event_id, host_user_id, created_at, max_players, locked, tags } =
    room
  return {
    id,
    code,
    title,
    game,
    club_id,
    club_name: world.club(club_id)?.name ?? '',
    event_id,
    event_title: world.events.find((event) => event.id === event_id)?.title ?? '',
    host_user_id,
    host_nickname: world.user(host_user_id)?.nickname ?? '',
    created_at,
    host_entered_at: room.host_entered_at ?? undefined,
    status: room.closed ? 'closed' : 'open',
    max_players,
    player_count: room.seats.length,
    locked,
    has_password: room.password !== '',
    tags,
    min_points: room.min_points,
    max_points: room.max_points,
    points_join_error: seatOf(room, viewer.id) ? '' : pointsError(room, viewer),
    stream_url: room.stream_links[0]?.url ?? '',
  }
}

/** A room as lists and invitations show it. */
export function roomSummary(world: World, room: Room, viewer: User): RoomSummary {
  // If the host can't be found, `title` stays undefined and no host title fields are spread into
  // the record.
  const host = world.user(room.host_user_id)
  const title = host && titleFields(world, host, room.game)
  return {
    ...commonFields(world, room, viewer),
    host_medal_name: title?.medal_name ?? '',
    // No view reads these from the room, but the people directory does. Without them, the host's title would turn grey.
    ...Object.fromEntries(Object.entries(title ?? {}).map(([field, value]) => [`host_${field}`, value])),
    host_game_exp: gameExp(host, room.game),
    total_exp: room.seats.reduce((sum, seat) => sum + gameExp(world.user(seat.user_id), room.game), 0),
  }
}

export function roomMembers(world: World, room: Room): (RoomMember & { avatar_url: string })[] {
  return room.seats.flatMap((seat) => {
    // A seat without a known user is left out, so this list can be shorter than `room.seats`.
    const user = world.user(seat.user_id)
    if (!user) return []
    return [
      {
        user_id: user.id,
        nickname: user.nickname,
        avatar_url: user.avatar_url,
        role: user.id === room.host_user_id ? 'host' : 'player',
        voice_muted: seat.voice_muted,
        game_exp: gameExp(user, room.game),
        virtual_ip: seat.virtual_ip,
        ip_location: seat.ip_location,
        ip_isp: seat.ip_isp,
        ...titleFields(world, user, room.game),
      },
    ]
  })
}

/** Everything about a room. Only members get the `notice`: by this field, clients know whether the user is a member. */
export function roomDetail(world: World, room: Room, viewer: User): RoomDetail {
  const club = world.club(room.club_id)
  const match = world.matches.find((entry) => entry.id === room.match_id)
  return {
    ...commonFields(world, room, viewer),
    club_invite_template: club?.invite_template ?? '',
    current_match: match ? roomMatch(world, match, viewer) : null,
    closed_reason: room.closed?.reason ?? '',
    notice: seatOf(room, viewer.id) ? room.notice : undefined,
    mode: room.mode,
    voice_mute_all: room.voice_mute_all,
    voice_allow_unmute: room.voice_allow_unmute,
    force_relay: room.force_relay,
    stream_links: room.stream_links,
    cloud_host: cloudReference(world, room),
    members: roomMembers(world, room),
  }
}
