import type * as Records from '@vostrala/api/records/events'
import type { Call } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { GameEvent, Registration } from '../world/events'
import type { User } from '../world/people'
import { roomMatch } from './rooms/records'

export function eventRoutes(world: World, api: Routes) {
  const results: (Records.MatchResultEntry & { user_id: number; event_id: number })[] = []

  const byId = (call: Call) =>
    world.events.find((event) => event.id === call.id()) ?? refuse(404, 'event_not_found', '活动不存在')
  const bySlug = (call: Call) =>
    world.events.find((event) => event.slug === call.param('slug')) ??
    refuse(404, 'event_not_found', '活动不存在')
  const entryOf = (event: GameEvent, user: User) =>
    world.registrations.find((entry) => entry.event_id === event.id && entry.user_id === user.id)
  const registered = (event: GameEvent, user: User) =>
    entryOf(event, user) ?? refuse(400, 'not_registered', '请先报名')

  function view(event: GameEvent): Records.Event {
    const club = world.club(event.club_id)
    return {
      ...event,
      club_name: club?.name ?? '',
      club_event_share_template: '',
      registration_count: world.registrations.filter((entry) => entry.event_id === event.id).length,
    }
  }

  const registrationView = ({
    event_id,
    status,
    team_id,
    team_name,
    role,
    panel_url,
  }: Registration): Records.EventRegistration => ({
    event_id,
    status,
    team_id,
    team_name,
    role,
    panel_url,
  })

  api.signedIn('GET /events', (call, user) => {
    const club = Number(call.query.get('club_id')) || null
    const mine = world.registrations.filter((entry) => entry.user_id === user.id)
    const found = world.events.filter(
      (event) =>
        (!club || event.club_id === club) && (call.query.get('featured') !== 'true' || event.featured),
    )
    return {
      ...call.page(found.map(view), 50),
      registered_event_ids: mine.map((entry) => entry.event_id),
      my_registrations: mine.map(registrationView),
    }
  })

  api.signedIn('GET /events/{slug}', (call) => view(bySlug(call)))

  api.signedIn('GET /events/{slug}/bracket', (call): Records.EventBracket => {
    const event = bySlug(call)
    const matches = world.matches.filter((match) => match.event_id === event.id)
    const stages = [...new Map(matches.map((match) => [match.stage_id, match.stage_name]))]
    const name = (id: number | null) => world.teams.find((team) => team.id === id)?.name ?? ''
    return {
      teams: world.teams.filter((team) => team.event_id === event.id),
      stages: stages.map(([id, stage], index) => {
        const own = matches.filter((match) => match.stage_id === id)
        const finished_count = own.filter((match) => match.status === 'finished').length
        return { id, ordinal: index + 1, name: stage, finished_count, match_count: own.length }
      }),
      matches: matches.map((match) => ({
        ...match,
        home_name: name(match.home_team_id),
        away_name: name(match.away_team_id),
        note: '',
      })),
    }
  })

  api.signedIn('GET /events/{id}/room-matches', (call, user) => ({
    items: world.matches
      .filter((match) => match.event_id === call.id())
      .map((match) => roomMatch(world, match, user)),
  }))

  api.signedIn('GET /my/registrations', (_call, user): Records.RegistrationsReply => {
    const mine = world.registrations.filter((entry) => entry.user_id === user.id)
    const last = mine.at(-1)
    return {
      items: mine.map(registrationView),
      defaults: {
        team_name: last?.team_name ?? '',
        contact_qq: last?.contact_qq ?? '',
        contact_phone: user.phone ?? '',
        game_nicknames: mine.map((entry) => ({
          game: world.events.find((event) => event.id === entry.event_id)?.game ?? '',
          game_nickname: entry.game_nickname,
        })),
      },
    }
  })

  api.signedIn('POST /events/{id}/register', (call, user) => {
    const event = byId(call)
    const now = world.clock.iso()
    const open = event.enroll_starts_at <= now && now < event.enroll_ends_at && now < event.ends_at
    if (!open) refuse(400, 'enrolment_closed', '现在不能报名')
    if (entryOf(event, user)) refuse(400, 'already_registered', '你已经报过名了')
    if (!/^\d{5,12}$/.test(call.text('contact_qq'))) refuseField('contact_qq', 'QQ 号是 5 到 12 位数字')
    const team = world.teams.find((entry) => entry.id === call.number('team_id'))
    world.registrations.push({
      event_id: event.id,
      user_id: user.id,
      status: 'confirmed',
      team_id: team?.id ?? null,
      team_name: team?.name ?? call.text('team_name'),
      role: team && (call.text('team_role') === 'substitute' ? 'substitute' : 'member'),
      contact_qq: call.text('contact_qq'),
      contact_phone: call.text('contact_phone'),
      game_nickname: call.text('game_nickname'),
    })
    return {}
  })

  api.signedIn('POST /events/{id}/cancel-registration', (call, user) => {
    const entry = registered(byId(call), user)
    world.registrations.splice(world.registrations.indexOf(entry), 1)
    return {}
  })

  api.signedIn('GET /events/{id}/teams', (call): Records.EventTeamList => {
    const event = byId(call)
    const items = world.teams
      .filter((team) => team.event_id === event.id)
      .map((team) => {
        const people = world.registrations.filter((entry) => entry.team_id === team.id)
        const captain = people.find((entry) => entry.role === 'captain')
        return {
          ...team,
          member_count: people.length,
          captain_nickname: world.user(captain?.user_id ?? null)?.nickname ?? '',
        }
      })
    return { items, team_member_limit: event.team_member_limit, self_service_teams: event.self_service_teams }
  })

  function enterTeam(entry: Registration, teamId: number | null, role?: Registration['role']) {
    const team = world.teams.find((other) => other.id === teamId)
    Object.assign(entry, { team_id: team?.id ?? null, team_name: team?.name ?? '', role: team && role })
  }

  api.signedIn('POST /events/{id}/my-team', (call, user) => {
    const event = byId(call)
    const entry = registered(event, user)
    const name = call.text('name').trim()
    if (name.length < 2 || name.length > 20) refuseField('name', '队伍名称要 2 到 20 个字')
    const team = {
      id: world.nextId(),
      event_id: event.id,
      name,
      tag: call.text('tag'),
      about: call.text('about'),
      is_locked: false,
    }
    world.teams.push(team)
    enterTeam(entry, team.id, 'captain')
    return team
  })

  api.signedIn('PATCH /events/{id}/my-team', (call, user) => {
    const entry = registered(byId(call), user)
    const team = world.teams.find((other) => other.id === entry.team_id)
    if (!team || entry.role !== 'captain') refuse(403, 'not_captain', '只有队长可以修改队伍')
    if ('about' in call.body) team.about = call.text('about')
    if ('is_locked' in call.body) team.is_locked = call.flag('is_locked')
    return team
  })

  api.signedIn('POST /events/{id}/join-team', (call, user) => {
    const event = byId(call)
    const entry = registered(event, user)
    const team = world.teams.find(
      (other) => other.id === call.number('team_id') && other.event_id === event.id,
    )
    if (!team || team.is_locked) refuse(400, 'team_closed', '这支队伍不再招人')
    const size = world.registrations.filter((other) => other.team_id === team.id).length
    if (event.team_member_limit && size >= event.team_member_limit)
      refuse(400, 'team_full', '这支队伍已经满员')
    enterTeam(entry, team.id, call.text('role') === 'substitute' ? 'substitute' : 'member')
    return {}
  })

  api.signedIn('POST /events/{id}/leave-team', (call, user) => {
    enterTeam(registered(byId(call), user), null)
    return {}
  })

  api.signedIn('GET /events/{id}/my-results', (call, user) => ({
    items: results.filter((entry) => entry.user_id === user.id && entry.event_id === call.id()),
  }))

  api.signedIn('POST /matches/{id}/results', (call, user) => {
    const match = world.matches.find((entry) => entry.id === call.id())
    if (!match) refuse(404, 'match_not_found', '比赛不存在')
    const name = (id: number | null) => world.teams.find((team) => team.id === id)?.name ?? ''
    const result: (typeof results)[number] = {
      id: world.nextId(),
      user_id: user.id,
      event_id: match.event_id,
      match_id: match.id,
      home_name: name(match.home_team_id),
      away_name: name(match.away_team_id),
      home_score: call.number('home_score') ?? 0,
      away_score: call.number('away_score') ?? 0,
      status: 'pending',
    }
    results.push(result)
    return result
  })
}
