/*
 * Serves friends, friend requests, blocks and contact preferences to signed-in users, and lets
 * simulated teammates change presence and send requests. The route handlers and the returned
 * functions share the same inner helpers, which change `world.social` and push notices through the
 * hub. A request enters through `ask` and leaves through `drop`, whether it is accepted, rejected,
 * cancelled or swept away by a block. A friendship is stored twice, once under each user, so
 * starting or ending one must touch both entries.
 */
import type {
  BlockEntry,
  Friend,
  FriendRequests,
  PresenceState,
  SocialPreferences,
} from '@vostrala/api/records/social'
import type { Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { MINUTE, SECOND } from '../world/clock'
import type { User } from '../world/people'
import { defaultPreferences, type FriendRequest } from '../world/social'
import { teammateOf, teammates } from '../world/teammates'
import { announcePresence, presenceOf } from './person'
import { roomOf } from './rooms/lookup'

/**
 * A block by either side counts, so the order of the two ids doesn't matter.
 */
export function isBlockedBetween(world: World, one: number, other: number): boolean {
  const { blocks } = world.social
  return !!blocks.get(one)?.has(other) || !!blocks.get(other)?.has(one)
}

function shareSomething(world: World, one: number, other: number): boolean {
  const clubs = (id: number) =>
    world.memberships.filter((entry) => entry.user_id === id).map((entry) => entry.club_id)
  // The check that a room exists matters: two users who are both in no room would otherwise
  // compare as equal and count as sharing one.
  const room = roomOf(world, one)
  return (!!room && room === roomOf(world, other)) || clubs(one).some((club) => clubs(other).includes(club))
}

function limitedText(call: Call, name: string, longest: number): string {
  // Trims first, then counts code points by spreading the string, so an emoji outside the basic
  // plane counts as one character, not two. A missing or non-text value reads as empty and passes.
  const text = call.text(name).trim()
  return [...text].length > longest ? refuse(400, 'invalid_request', `最多 ${longest} 个字`) : text
}

/**
 * Used on the right of `??` when a lookup finds nothing. A request that is gone and one that
 * belongs to other users get the same answer.
 */
const settledAlready = () => refuse(404, 'request_not_found', '这条好友申请已经处理过了')

const greetings = ['刚才那局配合得不错，加个好友', '晚上还开车吗？带我一个', '']
/**
 * `at` drops the fraction: with 3 choices, a random 0.7 gives 2.1 and so the item at index 2. An
 * empty list gives undefined, which callers must handle.
 */
const anyOf = <T>(choices: readonly T[]) => choices.at(Math.random() * choices.length)

/** Friends, friend requests, blocks, and the user's rules for contact by others. */
export function socialRoutes(world: World, api: Routes) {
  const { social, hub } = world
  // The fallback map isn't stored, so this is for reading only. Adding a link has to go through
  // `befriend`, which puts the new map into `social.friends`.
  const friendsOf = (id: number) => social.friends.get(id) ?? new Map<number, never>()
  const preferencesOf = (id: number) => social.preferences.get(id) ?? defaultPreferences

  function person(id: number) {
    const user = world.user(id)
    return { user_id: id, nickname: user?.nickname ?? '', avatar_url: user?.avatar_url ?? '' }
  }

  function request(call: Call, side: 'from' | 'to', user: User): FriendRequest {
    // The side decides who may act: `to` for accepting and rejecting, `from` for cancelling. An id
    // alone isn't enough to reach a request.
    const found = social.requests.find((entry) => entry.id === call.id() && entry[side] === user.id)
    return found ?? settledAlready()
  }

  const waiting = (from: number, to: number) =>
    social.requests.find((entry) => entry.from === from && entry.to === to) ?? settledAlready()

  /** Removes the pending friend requests between two users, in both directions. */
  function dropRequests(one: number, other: number) {
    // The loop keeps walking the array it started with, because `drop` assigns a new filtered
    // array instead of removing entries in place. Splicing in `drop` would make this loop skip
    // entries.
    for (const entry of social.requests)
      if ([entry.from, entry.to].every((id) => id === one || id === other)) drop(entry)
  }

  // Compares by object identity, so the caller must pass the stored entry and not a copy. Both
  // users get the push, so that either one's list can lose the request.
  function drop(entry: FriendRequest) {
    social.requests = social.requests.filter((other) => other !== entry)
    hub.push([entry.from, entry.to], { type: 'push.friend.request', request_id: entry.id })
  }

  function befriend(one: number, other: number) {
    for (const [owner, friend] of [
      [one, other],
      [other, one],
    ] as const) {
      const links = social.friends.get(owner) ?? new Map()
      // An existing link is kept as it is, so befriending twice doesn't wipe the remark and group
      // that the owner has set.
      if (!links.has(friend)) social.friends.set(owner, links.set(friend, { remark: '', group_name: null }))
    }
    // Clears both directions, because each user may have asked the other before one of them
    // accepted.
    dropRequests(one, other)
  }

  // Pushes to both users even if they weren't friends, as happens when a stranger is blocked.
  function part(one: number, other: number) {
    social.friends.get(one)?.delete(other)
    social.friends.get(other)?.delete(one)
    hub.push([one, other], { type: 'push.resources', domains: ['friends'] })
  }

  // Open errors come first: an unknown player, oneself or an existing friend is refused. Blocks,
  // preferences and a repeated request then end the call without an error. The duplicate check
  // looks at one direction only, so two users can have requests to each other at the same time.
  function ask(from: number, to: number, message: string, source: string) {
    if (!world.user(to) || to === from) refuse(404, 'player_not_found', '找不到这位玩家')
    if (friendsOf(from).has(to)) refuse(400, 'already_friends', '你们已经是好友了')
    const policy = preferencesOf(to).friend_request_policy
    // The sender gets no error, and so can't tell that the other user doesn't accept requests.
    const ignored =
      isBlockedBetween(world, from, to) ||
      policy === 'none' ||
      (policy === 'shared' && !shareSomething(world, from, to))
    if (ignored || social.requests.some((entry) => entry.from === from && entry.to === to)) return
    social.requests.push({ id: world.nextId(), from, to, message, source, created_at: world.clock.iso() })
    hub.push(to, { type: 'push.friend.request', ...person(from) })
    // A simulated teammate accepts by itself after a delay. The entry is looked up when the timer
    // fires, not when it is set.
    if (teammateOf(to)) world.life.later(4 * SECOND, 12 * SECOND, () => accept(waiting(from, to)))
  }

  // Only the sender is told of the acceptance by name. Both sides already get a push from `drop`
  // when `befriend` removes the request.
  function accept(entry: FriendRequest) {
    befriend(entry.from, entry.to)
    hub.push(entry.from, { type: 'push.friend.accepted', ...person(entry.to) })
  }

  // Blocking also ends the friendship and removes pending requests in both directions. Blocking
  // the same user again only replaces the reason. Lifting the block later restores none of what
  // was removed.
  function block(owner: number, id: number, reason: string) {
    if (!world.user(id) || id === owner) refuse(404, 'player_not_found', '找不到这位玩家')
    social.blocks.set(owner, (social.blocks.get(owner) ?? new Map()).set(id, reason))
    part(owner, id)
    dropRequests(owner, id)
  }

  api.signedIn('GET /friends', (_call, user) => ({
    items: [...friendsOf(user.id)].map(([id, link]): Friend => ({
      ...person(id),
      ...link,
      presence: presenceOf(world, id),
    })),
  }))

  api.signedIn('GET /friends/requests', (_call, user): FriendRequests => {
    // `mine` is the side that must be the caller, and `theirs` the side whose profile is shown.
    // Incoming requests therefore match on `to` and show the sender.
    const rows = (mine: 'from' | 'to', theirs: 'from' | 'to') =>
      social.requests
        .filter((entry) => entry[mine] === user.id)
        .map((entry) => ({ id: entry.id, message: entry.message, ...person(entry[theirs]) }))
    return { incoming: rows('to', 'from'), outgoing: rows('from', 'to') }
  })

  api.signedIn('POST /friends/requests', (call, user) => {
    ask(user.id, call.number('user_id') ?? 0, limitedText(call, 'message', 100), call.text('source'))
    return {}
  })

  api.signedIn('POST /friends/requests/{id}/accept', (call, user) => {
    accept(request(call, 'to', user))
    return {}
  })
  api.signedIn('POST /friends/requests/{id}/reject', (call, user) => drop(request(call, 'to', user)))
  api.signedIn('POST /friends/requests/{id}/cancel', (call, user) => drop(request(call, 'from', user)))

  api.signedIn('PATCH /friends/{userID}', (call, user) => {
    const link = social.friends.get(user.id)?.get(call.id('userID'))
    if (!link) refuse(404, 'not_friends', '你们还不是好友')
    // Both texts are checked before either is stored, so a group name that is too long can't leave
    // a half-applied change with a new remark.
    const remark = limitedText(call, 'remark', 20)
    const group = limitedText(call, 'group_name', 20)
    // A field that is absent stays as it was, while one sent as an empty text clears the value. An
    // emptied group becomes null, the same as for a new friend.
    if ('remark' in call.body) link.remark = remark
    if ('group_name' in call.body) link.group_name = group || null
    return link
  })

  api.signedIn('DELETE /friends/{userID}', (call, user) => part(user.id, call.id('userID')))

  // Shared by reading and adding, so a client gets the whole updated list right after a block.
  const blockList = (user: User) => ({
    items: [...(social.blocks.get(user.id) ?? [])].map(([id, reason]): BlockEntry => {
      const { nickname, avatar_url } = person(id)
      return { blocked_user_id: id, reason, nickname, avatar_url }
    }),
  })

  api.signedIn('GET /me/blocks', (_call, user) => blockList(user))

  api.signedIn('POST /me/blocks', (call, user) => {
    block(user.id, call.number('user_id') ?? 0, call.text('reason'))
    return blockList(user)
  })

  api.signedIn('DELETE /me/blocks/{userID}', (call, user) => {
    social.blocks.get(user.id)?.delete(call.id('userID'))
  })

  api.signedIn('GET /social/preferences', (_call, user) => preferencesOf(user.id))

  api.signedIn('PATCH /social/preferences', (call, user) => {
    const known = Object.keys(defaultPreferences)
    // Unknown names are dropped silently, so they can't get into the stored preferences.
    const changes = Object.entries(call.body).filter(([name]) => known.includes(name))
    // Builds a new object and validates the merged result before storing it. A refused change
    // leaves the old preferences in place, and the shared defaults are never modified. Sending
    // only `friend_request_policy: 'shared'` keeps the switches as they were.
    const next = { ...preferencesOf(user.id), ...Object.fromEntries(changes) } as SocialPreferences
    const { friend_request_policy: policy, ...switches } = next
    // Every preference other than the policy must be a boolean, so a new one of another type needs
    // its own check here.
    if (
      !['anyone', 'shared', 'none'].includes(policy) ||
      Object.values(switches).some((on) => typeof on !== 'boolean')
    )
      refuse(400, 'invalid_request', '设置内容不合法')
    social.preferences.set(user.id, next)
    // Must follow the `set`, so that the announcement is made with the new preferences in place.
    announcePresence(world, user.id)
    return next
  })

  /** Sets the presence that friends see while the user has no client. */
  function setPresence(userId: number, presence: PresenceState) {
    const user = world.user(userId) ?? refuse(404, 'player_not_found', '找不到这位玩家')
    user.presence = presence
    announcePresence(world, userId)
  }

  world.life.nowAndThen(30 * SECOND, 90 * SECOND, () => {
    // Teammates who are in a room stay online.
    const free = teammates.filter(({ userId }) => friendsOf(userId).size > 0 && !roomOf(world, userId))
    // Undefined when no teammate is free, in which case this round does nothing.
    const userId = anyOf(free)?.userId
    if (userId) setPresence(userId, presenceOf(world, userId) === 'online' ? 'just_now' : 'online')
  })
  world.life.nowAndThen(3 * MINUTE, 8 * MINUTE, () => {
    const to = anyOf([...hub.connections])?.userId
    // Stops at three pending requests for the chosen user, so an idle client isn't flooded.
    if (!to || social.requests.filter((entry) => entry.to === to).length >= 3) return
    const stranger = anyOf(teammates.filter(({ userId }) => !friendsOf(to).has(userId)))
    // Goes through `ask`, so blocks, the user's policy and the duplicate check hold for simulated
    // strangers too, and a round may have no effect.
    if (stranger) ask(stranger.userId, to, anyOf(greetings) ?? '', 'room')
  })

  /** Functions for people without a client. They must follow the same rules as a client, except in `befriend`. */
  return {
    request: (from: number, to: number, message = '') => ask(from, to, message, 'search'),
    accept: (userId: number, from: number) => accept(waiting(from, userId)),
    // Skips the checks of `ask`, such as blocks and policy. It pushes the friends domain itself,
    // because the inner `befriend` sends nothing if there was no request to drop.
    befriend(one: number, other: number) {
      befriend(one, other)
      hub.push([one, other], { type: 'push.resources', domains: ['friends'] })
    },
    setPresence,
  }
}

export type SocialControls = ReturnType<typeof socialRoutes>
