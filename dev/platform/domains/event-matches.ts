import type * as Records from '@vostrala/api/records/events'
import type { Call } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { SECOND } from '../world/clock'
import type { GameEvent, Registration } from '../world/events'
import type { ReportedResult } from '../world/matches'
import type { User } from '../world/people'
import { roomMatch } from './rooms/records'

const MAX_EVIDENCE = 2 * 1024 * 1024
const MAX_SCORE = 2 ** 31 - 1

interface Events {
  bySlug: (call: Call) => GameEvent
  byId: (call: Call) => GameEvent
  registered: (event: GameEvent, user: User) => Registration
}

/** The bracket, and the results that players report for it. */
export function matchRoutes(world: World, api: Routes, { bySlug, byId, registered }: Events) {
  const nameOf = (id: number | null) => world.teams.find((team) => team.id === id)?.name ?? ''
  const names = (matchId: number) => {
    const match = world.matches.find(({ id }) => id === matchId)
    return {
      home_name: nameOf(match?.home_team_id ?? null),
      away_name: nameOf(match?.away_team_id ?? null),
    }
  }

  api.signedIn('GET /events/{slug}/bracket', (call): Records.EventBracket => {
    const event = bySlug(call)
    const matches = world.matches.filter((match) => match.event_id === event.id)
    const stages = [...new Set(matches.map((match) => match.stage_id))]
    return {
      teams: world.teams.filter((team) => team.event_id === event.id).map(({ id, name }) => ({ id, name })),
      stages: stages.map((id) => {
        const own = matches.filter((match) => match.stage_id === id)
        return {
          id,
          ordinal: own[0]!.stage_ordinal,
          name: own[0]!.stage_name,
          finished_count: own.filter((match) => match.status === 'finished').length,
          match_count: own.length,
        }
      }),
      matches: matches.map((match) => ({
        ...match,
        ...names(match.id),
      })),
    }
  })

  api.signedIn('GET /events/{id}/room-matches', (call, user) => ({
    items: world.matches
      .filter((match) => match.event_id === byId(call).id)
      .map((match) => roomMatch(world, match, user)),
  }))

  const resultView = (result: ReportedResult): Records.MatchResultEntry => ({
    ...result,
    ...names(result.match_id),
  })

  api.signedIn('GET /events/{id}/my-results', (call, user) => {
    const { id } = byId(call)
    const ofEvent = new Set(world.matches.filter((match) => match.event_id === id).map((match) => match.id))
    return {
      items: world.results
        .filter((entry) => entry.user_id === user.id && ofEvent.has(entry.match_id))
        .map(resultView)
        .toReversed(),
    }
  })

  api.signedIn('POST /matches/{id}/results', (call, user) => {
    const match =
      world.matches.find((entry) => entry.id === call.id()) ?? refuse(404, 'match_not_found', '比赛不存在')
    const event = world.events.find(({ id }) => id === match.event_id)!
    const { team_id, status } = registered(event, user)
    const sides = [match.home_team_id, match.away_team_id]
    if (!['confirmed', 'checked_in'].includes(status) || !sides.includes(team_id) || team_id === null)
      refuse(403, 'not_in_match', '只有参赛队员可以提交这场比赛的结果')
    if (sides.includes(null)) refuse(400, 'match_not_ready', '对手还没有确定')
    if (!['ongoing', 'ended'].includes(event.status)) refuse(400, 'event_not_started', '活动还没有开始')
    if (match.status === 'finished') refuse(400, 'match_finished', '这场比赛已经有正式结果')
    if (world.results.some((entry) => entry.match_id === match.id && entry.status === 'pending'))
      refuse(409, 'result_pending', '这场比赛已有待审核的结果')

    const score = (name: string) => {
      const value = call.number(name)
      const isScore = Number.isInteger(value) && value! >= 0 && value! <= MAX_SCORE
      return isScore ? value! : refuseField(name, '请填写有效的非负整数比分')
    }
    const [home_score, away_score] = [score('home_score'), score('away_score')]
    const winner = call.number('winner_team_id')
    if (home_score === away_score && winner === null)
      refuseField('winner_team_id', '淘汰赛同分时要选出晋级队伍')
    if (winner !== null && !sides.includes(winner)) refuseField('winner_team_id', '晋级队伍不在这场比赛里')
    const evidence = call.text('evidence')
    const [, picture] = /^data:image\/(?:png|jpeg);base64,(.*)$/.exec(evidence) ?? []
    if (evidence && (!picture || Buffer.byteLength(picture, 'base64') > MAX_EVIDENCE))
      refuseField('evidence', '截图需为不超过 2 MB 的 PNG/JPEG 图片')
    if (call.text('note').length > 2000) refuseField('note', '结果说明最多 2000 个字')

    const result: ReportedResult = {
      id: world.nextId(),
      user_id: user.id,
      match_id: match.id,
      home_score,
      away_score,
      winner_team_id: winner,
      status: 'pending',
      review_note: '',
    }
    world.results.push(result)
    world.life.later(15 * SECOND, 30 * SECOND, () => review(match.id, true))
    return resultView(result)
  })

  /** Approves or rejects the pending result of a match. If approved, it counts, and the winner moves on. */
  function review(matchId: number, approve: boolean, note = '') {
    const result = world.results.find((entry) => entry.match_id === matchId && entry.status === 'pending')
    const match = world.matches.find(({ id }) => id === matchId)
    if (!result || !match) return
    result.status = approve ? 'approved' : 'rejected'
    result.review_note = note
    if (!approve) return
    const { home_score, away_score } = result
    const leader = home_score > away_score ? match.home_team_id : match.away_team_id
    const winner = home_score === away_score ? result.winner_team_id : leader
    Object.assign(match, { status: 'finished', home_score, away_score, winner_team_id: winner })
    const next = world.matches.find(({ id }) => id === match.next_match_id)
    if (next) next[next.home_team_id === null ? 'home_team_id' : 'away_team_id'] = winner
  }

  return { review }
}
