/*
 * Lets signed-in players list an event's teams and create, edit, join or leave one. A team record
 * holds no list of members: a registration points to its team by `team_id`, and `peopleOf` derives
 * the members from that. The routes check everything that can be refused first and then hand the
 * change to `enterTeam`, which updates the registration and tidies up the team left behind.
 * `enterTeam` and `joinable` are also returned, because signing up and cancelling a sign-up change
 * teams too.
 */
import type * as Records from '@vostrala/api/records/events'
import type { Call } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { GameEvent, Registration } from '../world/events'
import type { Team } from '../world/matches'
import type { User } from '../world/people'

interface Events {
  byId: (call: Call) => GameEvent
  registered: (event: GameEvent, user: User) => Registration
  isOpen: (event: GameEvent) => boolean
}

/** Teams that players create and join by themselves. */
export function teamRoutes(world: World, api: Routes, { byId, registered, isOpen }: Events) {
  const peopleOf = (teamId: number) => world.registrations.filter((entry) => entry.team_id === teamId)

  // Changes nothing, so callers run it before they touch a registration. The team must belong to
  // this event; an id from another event gets the same refusal as a locked team.
  function joinable(event: GameEvent, teamId: number): Team {
    const team = world.teams.find((other) => other.id === teamId && other.event_id === event.id)
    if (!team || team.is_locked || !event.self_service_teams) refuse(400, 'team_closed', '这支队伍不再招人')
    // A limit of 0 or null means no limit. With a limit of 5, a team of 4 takes one more and a
    // team of 5 refuses.
    if (event.team_member_limit && peopleOf(team.id).length >= event.team_member_limit)
      refuse(400, 'team_full', '这支队伍已经满员')
    return team
  }

  /** Moves a player to `team`, or out of all teams. The old team gets a new captain, or is deleted if it is empty. */
  function enterTeam(entry: Registration, team: Team | null, role = '') {
    // The old team and role must be read before the next lines overwrite them.
    const left = entry.team_id
    const wasCaptain = entry.role === 'captain'
    entry.team_id = team?.id ?? null
    entry.team_name = team?.name ?? ''
    entry.role = team ? (role === 'captain' || role === 'substitute' ? role : 'member') : undefined
    if (left === null) return
    // `entry` has already left, so it isn't found here. The captaincy passes to the first
    // remaining member in the order of `world.registrations`, even to a substitute.
    const [next] = peopleOf(left)
    if (next && wasCaptain) next.role = 'captain'
    // An empty team that appears in a match is kept, so that the match's team ids still lead to a
    // team.
    const plays = world.matches.some((match) => [match.home_team_id, match.away_team_id].includes(left))
    if (!next && !plays) world.teams = world.teams.filter((other) => other.id !== left)
  }

  /** Returns the event and the user's sign-up. Refuses if players can't create and join teams themselves. */
  function forming(call: Call, user: User) {
    // Doesn't ask whether the sign-up is open. Creating and joining check that themselves; editing
    // and leaving work without it.
    const event = byId(call)
    const entry = registered(event, user)
    if (!event.self_service_teams) refuse(400, 'teams_closed', '这场活动不开放自助组队')
    return { event, entry }
  }

  api.signedIn('GET /events/{id}/teams', (call): Records.EventTeamList => {
    const event = byId(call)
    const items = world.teams
      .filter((team) => team.event_id === event.id)
      .map((team) => {
        const people = peopleOf(team.id)
        const captain = people.find((entry) => entry.role === 'captain')
        return {
          ...team,
          member_count: people.length,
          captain_nickname: world.user(captain?.user_id ?? null)?.nickname ?? '',
        }
      })
    return { items, team_member_limit: event.team_member_limit, self_service_teams: event.self_service_teams }
  })

  api.signedIn('POST /events/{id}/my-team', (call, user) => {
    const { event, entry } = forming(call, user)
    if (!isOpen(event)) refuse(400, 'enrolment_closed', '报名已经截止，不能再建队')
    if (entry.team_id) refuse(400, 'already_in_team', '你已经在一支队伍里了')
    // Trimmed first, so that spaces around a name neither count towards its length nor hide a
    // duplicate.
    const name = call.text('name').trim()
    if (name.length < 2 || name.length > 20) refuseField('name', '队伍名称要 2 到 20 个字')
    if (world.teams.some((team) => team.event_id === event.id && team.name === name))
      refuseField('name', '已经有一支同名的队伍')
    if (call.text('tag').length > 8) refuseField('tag', '队伍简称最多 8 个字')
    if (call.text('about').length > 100) refuseField('about', '队伍简介最多 100 个字')
    const team = {
      id: world.nextId(),
      event_id: event.id,
      name,
      tag: call.text('tag'),
      about: call.text('about'),
      is_locked: false,
    }
    world.teams.push(team)
    enterTeam(entry, team, 'captain')
    return team
  })

  api.signedIn('PATCH /events/{id}/my-team', (call, user) => {
    const { entry } = forming(call, user)
    // Without a team, `team_id` is null and nothing is found, which leads to the refusal below.
    const team = world.teams.find((other) => other.id === entry.team_id)
    if (!team || entry.role !== 'captain') refuse(403, 'not_captain', '只有队长可以修改队伍')
    if (call.text('about').length > 100) refuseField('about', '队伍简介最多 100 个字')
    // A field that isn't in the body keeps its value, so a client can lock the team without
    // sending `about`.
    if ('about' in call.body) team.about = call.text('about')
    if ('is_locked' in call.body) team.is_locked = call.flag('is_locked')
    return team
  })

  api.signedIn('POST /events/{id}/join-team', (call, user) => {
    const { event, entry } = forming(call, user)
    if (!isOpen(event)) refuse(400, 'enrolment_closed', '报名已经截止，不能再换队')
    if (entry.team_id) refuse(400, 'already_in_team', '你已经在一支队伍里了')
    // Other values, 'captain' included, become 'member'.
    const role = call.text('role') === 'substitute' ? 'substitute' : 'member'
    enterTeam(entry, joinable(event, call.number('team_id') ?? 0), role)
    return {}
  })

  api.signedIn('POST /events/{id}/leave-team', (call, user) => {
    enterTeam(forming(call, user).entry, null)
    return {}
  })

  return { enterTeam, joinable }
}
