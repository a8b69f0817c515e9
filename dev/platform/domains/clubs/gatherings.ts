import type { ClubGathering } from '@vostrala/api/records/clubs'
import type { Call } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { MINUTE, SECOND } from '../../world/clock'
import type { Gathering } from '../../world/clubs'
import type { User } from '../../world/people'
import { createRoom } from '../../world/rooms'
import type { Chat } from '../chat/service'
import { gameExp, titleFields } from '../person'
import { membershipState } from './access'

/** Users send this text to the stewards when they want to host a gathering. */
const WISH = '我想发起一局'

export function createGatherings(world: World, api: Routes, chat: Chat) {
  const { gatherings } = world

  function view({ people, ...shown }: Gathering, user: User): ClubGathering {
    const host = world.user(shown.host_user_id)
    return {
      ...shown,
      joined: people.size,
      joined_by_me: people.has(user.id),
      host_nickname: host?.nickname ?? '',
      host_game_exp: gameExp(host, shown.game),
      host_medal_name: host ? titleFields(world, host, shown.game).medal_name : '',
    }
  }

  function find(call: Call): Gathering {
    const found = gatherings.find(({ id, club_id }) => id === call.id('gatheringID') && club_id === call.id())
    return found ?? refuse(404, 'gathering_not_found', '组局不存在')
  }

  const remove = (gathering: Gathering) => void gatherings.splice(gatherings.indexOf(gathering), 1)

  api.signedIn('GET /clubs/{id}/gatherings', (call, user) => ({
    items: gatherings.filter(({ club_id }) => club_id === call.id()).map((entry) => view(entry, user)),
  }))

  api.signedIn('POST /clubs/{id}/gatherings/{gatheringID}/join', (call, user) => {
    const found = find(call)
    if (found.people.has(user.id)) return view(found, user)
    const state = membershipState(world, user.id, found.club_id)
    if (state === 'banned') refuse(403, 'club_banned', '你已被该俱乐部封禁')
    if (state === 'none') refuse(403, 'club_membership_required', '加入俱乐部后可以报名')
    if (found.starts_at <= world.clock.iso()) refuse(409, 'gathering_started', '这局已经开始')
    if (found.people.size >= found.max_players) refuse(409, 'gathering_full', '这局已经满员')
    found.people.add(user.id)
    return view(found, user)
  })

  api.signedIn('POST /clubs/{id}/gatherings/{gatheringID}/leave', (call, user) => {
    const found = find(call)
    found.people.delete(user.id)
    const [heir] = found.people
    if (!heir) remove(found)
    else if (found.host_user_id === user.id) found.host_user_id = heir
    return view(found, user)
  })

  function plan(clubId: number, hostId: number, part: Partial<Gathering> = {}): number {
    const gathering: Gathering = {
      id: world.nextId(),
      club_id: clubId,
      game: world.games[0]!.code,
      starts_at: world.clock.iso(2 * MINUTE),
      playstyle_label: '临时起意',
      intensity_label: '轻松',
      max_players: 8,
      host_user_id: hostId,
      note: '',
      people: new Set([hostId]),
      ...part,
    }
    gatherings.push(gathering)
    return gathering.id
  }

  /** Called when a gathering starts. Opens a room for it, into which the host's client then goes. */
  function start(id: number): number {
    const gathering = gatherings.find((entry) => entry.id === id)
    if (!gathering) throw new Error(`no gathering ${id}`)
    remove(gathering)
    const { game, club_id, host_user_id, max_players, playstyle_label: title } = gathering
    const room = createRoom(world.clock, world.nextId(), { title, game, club_id, host_user_id, max_players })
    world.rooms.set(room.id, room)
    world.hub.broadcast({ type: 'push.lobby', game, club_id })
    world.hub.push(host_user_id, { type: 'push.gathering.host', room_id: room.id })
    return room.id
  }

  world.life.nowAndThen(5 * SECOND, 10 * SECOND, () => {
    const now = world.clock.iso()
    for (const { id } of gatherings.filter(({ starts_at }) => starts_at <= now)) start(id)
  })
  chat.onSent(({ kind, club_id, member_user_id }, { body, sender_user_id }) => {
    if (kind !== 'club_service' || sender_user_id !== member_user_id || body !== WISH) return
    world.life.later(5 * SECOND, 8 * SECOND, () => void plan(club_id!, member_user_id))
  })

  return { plan, start }
}
