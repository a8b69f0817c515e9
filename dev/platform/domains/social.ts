import type { BlockEntry, Friend, FriendRequests, SocialPreferences } from '@vostrala/api/records/social'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { User } from '../world/people'
import { defaultPreferences, type FriendRequest } from '../world/social'
import { announcePresence, presenceOf } from './person'
import { roomOf } from './rooms/lookup'

export function isBlockedBetween(world: World, one: number, other: number): boolean {
  const { blocks } = world.social
  return !!blocks.get(one)?.has(other) || !!blocks.get(other)?.has(one)
}

function shareSomething(world: World, one: number, other: number): boolean {
  const clubs = (id: number) =>
    world.memberships.filter((entry) => entry.user_id === id).map((entry) => entry.club_id)
  const room = roomOf(world, one)
  return (!!room && room === roomOf(world, other)) || clubs(one).some((club) => clubs(other).includes(club))
}

/** Friends, requests, blocks and who may come near whom. */
export function socialRoutes(world: World, api: Routes) {
  const { social, hub } = world
  const friendsOf = (id: number) => social.friends.get(id) ?? new Map<number, never>()
  const preferencesOf = (id: number) => social.preferences.get(id) ?? defaultPreferences

  function person(id: number) {
    const user = world.user(id)
    return { user_id: id, nickname: user?.nickname ?? '', avatar_url: user?.avatar_url ?? '' }
  }

  function request(call: { id(): number }, side: 'from' | 'to', user: User): FriendRequest {
    const found = social.requests.find((entry) => entry.id === call.id() && entry[side] === user.id)
    return found ?? refuse(404, 'request_not_found', '这条好友申请已经处理过了')
  }

  function drop(entry: FriendRequest) {
    social.requests = social.requests.filter((other) => other !== entry)
    hub.push([entry.from, entry.to], { type: 'push.friend.request', request_id: entry.id })
  }

  function part(one: number, other: number) {
    social.friends.get(one)?.delete(other)
    social.friends.get(other)?.delete(one)
    hub.push([one, other], { type: 'push.resources', domains: ['friends'] })
  }

  api.signedIn('GET /friends', (_call, user) => ({
    items: [...friendsOf(user.id)].map(([id, link]): Friend => ({
      ...person(id),
      ...link,
      presence: presenceOf(world, id),
    })),
  }))

  api.signedIn('GET /friends/requests', (_call, user): FriendRequests => {
    const rows = (mine: 'from' | 'to', theirs: 'from' | 'to') =>
      social.requests
        .filter((entry) => entry[mine] === user.id)
        .map((entry) => ({ id: entry.id, message: entry.message, ...person(entry[theirs]) }))
    return { incoming: rows('to', 'from'), outgoing: rows('from', 'to') }
  })

  api.signedIn('POST /friends/requests', (call, user) => {
    const to = call.number('user_id') ?? 0
    if (!world.user(to) || to === user.id) refuse(404, 'player_not_found', '找不到这位玩家')
    if (friendsOf(user.id).has(to)) refuse(400, 'already_friends', '你们已经是好友了')
    const policy = preferencesOf(to).friend_request_policy
    // Whoever doesn't want requests shall not be told apart from somebody who hasn't answered yet.
    const ignored =
      isBlockedBetween(world, user.id, to) ||
      policy === 'none' ||
      (policy === 'shared' && !shareSomething(world, user.id, to))
    if (ignored || social.requests.some((entry) => entry.from === user.id && entry.to === to)) return {}
    social.requests.push({
      id: world.nextId(),
      from: user.id,
      to,
      message: call.text('message'),
      source: call.text('source'),
      created_at: world.clock.iso(),
    })
    hub.push(to, { type: 'push.friend.request', ...person(user.id) })
    return {}
  })

  api.signedIn('POST /friends/requests/{id}/accept', (call, user) => {
    const entry = request(call, 'to', user)
    for (const [owner, friend] of [
      [entry.from, entry.to],
      [entry.to, entry.from],
    ] as const) {
      const links = social.friends.get(owner) ?? new Map()
      social.friends.set(owner, links.set(friend, { remark: '', group_name: null }))
    }
    drop(entry)
    hub.push(entry.from, { type: 'push.friend.accepted', ...person(user.id) })
    return {}
  })
  api.signedIn('POST /friends/requests/{id}/reject', (call, user) => drop(request(call, 'to', user)))
  api.signedIn('POST /friends/requests/{id}/cancel', (call, user) => drop(request(call, 'from', user)))

  api.signedIn('PATCH /friends/{userID}', (call, user) => {
    const link = social.friends.get(user.id)?.get(call.id('userID'))
    if (!link) refuse(404, 'not_friends', '你们还不是好友')
    if ('remark' in call.body) link.remark = call.text('remark').trim()
    if ('group_name' in call.body) link.group_name = call.text('group_name').trim() || null
    return link
  })

  api.signedIn('DELETE /friends/{userID}', (call, user) => part(user.id, call.id('userID')))

  const blockList = (user: User) => ({
    items: [...(social.blocks.get(user.id) ?? [])].map(([id, reason]): BlockEntry => {
      const { nickname, avatar_url } = person(id)
      return { blocked_user_id: id, reason, nickname, avatar_url }
    }),
  })

  api.signedIn('GET /me/blocks', (_call, user) => blockList(user))

  api.signedIn('POST /me/blocks', (call, user) => {
    const id = call.number('user_id') ?? 0
    if (!world.user(id) || id === user.id) refuse(404, 'player_not_found', '找不到这位玩家')
    social.blocks.set(user.id, (social.blocks.get(user.id) ?? new Map()).set(id, call.text('reason')))
    part(user.id, id)
    social.requests = social.requests.filter(
      ({ from, to }) => !(from === user.id && to === id) && !(from === id && to === user.id),
    )
    return blockList(user)
  })

  api.signedIn('DELETE /me/blocks/{userID}', (call, user) => {
    social.blocks.get(user.id)?.delete(call.id('userID'))
  })

  api.signedIn('GET /social/preferences', (_call, user) => preferencesOf(user.id))

  api.signedIn('PATCH /social/preferences', (call, user) => {
    const known = Object.keys(defaultPreferences)
    const changes = Object.entries(call.body).filter(([name]) => known.includes(name))
    const next = { ...preferencesOf(user.id), ...Object.fromEntries(changes) } as SocialPreferences
    social.preferences.set(user.id, next)
    announcePresence(world, user.id)
    return next
  })
}
