/*
 * Finds conversations and decides who belongs to them, who may read them and who may write.
 * Membership is worked out from clubs and rooms at each call instead of being stored, so joining,
 * leaving or a ban takes effect at once. `writableThread` and `messageById` build on
 * `readableThread`, and `refuse` doesn't return, so callers get a thread they may use.
 */
import type { ConversationKind } from '@vostrala/api/records/chat'
import { refuse } from '../../http/refusal'
import type { World } from '../../world'
import { createThread, type ReaderState, type Thread } from '../../world/threads'
import { membershipState } from '../clubs/access'
import { memberIds } from '../rooms/lookup'

/** Returns the ids of all users who belong to a conversation at present. */
export function participants(world: World, thread: Thread): number[] {
  const club = world.club(thread.club_id)
  const staff = club ? [...club.stewards, ...club.agents] : []
  switch (thread.kind) {
    case 'direct':
      // This is the thread's own array, so callers must not change it.
      return thread.people
    case 'room': {
      const room = world.rooms.get(thread.room_id ?? 0)
      // Closing a room leaves its chat without participants, and nobody can read it from then on.
      return room && !room.closed ? memberIds(room) : []
    }
    case 'club': {
      const members = world.memberships.filter(
        (entry) => entry.club_id === thread.club_id && !entry.banned_at,
      )
      // The set removes duplicates, since staff can also hold a membership.
      return [...new Set([...members.map((entry) => entry.user_id), ...staff])]
    }
    case 'club_ai_consult':
      return [thread.member_user_id]
    case 'club_service':
      return [...new Set([thread.member_user_id, ...staff])]
  }
}

/**
 * Creates the entry at first use and stores it, so callers can change the returned object
 * directly. Even a mere look at the settings adds an entry.
 */
export function readerOf(thread: Thread, userId: number): ReaderState {
  const known = thread.readers.get(userId)
  if (known) return known
  const fresh = { read: 0, mention: 0, muted: false, pinned: false, left: false }
  thread.readers.set(userId, fresh)
  return fresh
}

/** Returns a conversation that the user may read. Users outside a club may still read its channel. */
export function readableThread(world: World, id: number, userId: number): Thread {
  const thread = world.threads.get(id)
  if (!thread) refuse(404, 'conversation_not_found', '会话不存在')
  if (thread.kind !== 'club' && !participants(world, thread).includes(userId)) {
    refuse(403, 'conversation_forbidden', '你不在这个会话里')
  }
  return thread
}

/**
 * Searches the conversations for the id. An unknown message gives 404, one in a conversation
 * closed to the user gives 403.
 */
export function messageById(world: World, id: number, userId: number) {
  for (const thread of world.threads.values()) {
    const message = thread.messages.findLast((entry) => entry.id === id)
    if (message) return { thread: readableThread(world, thread.id, userId), message }
  }
  refuse(404, 'message_not_found', '消息不存在')
}

export function writableThread(world: World, id: number, userId: number): Thread {
  const thread = readableThread(world, id, userId)
  // True for staff and for conversations other than a club channel, where being a participant is
  // enough to write. The rest need an active membership.
  const member = thread.kind !== 'club' || world.isStaff(userId, thread.club_id)
  if (!member && membershipState(world, userId, thread.club_id ?? 0) !== 'active') {
    refuse(403, 'club_membership_required', '开通会员后可以发言')
  }
  return thread
}

/** Returns the conversation of a club, a room or two people, and creates it if there is none yet. */
export function threadFor(world: World, kind: ConversationKind, part: Partial<Thread>): Thread {
  // Fields missing from `part` must be unset in the thread as well. The order of `people` doesn't
  // matter: `[4, 9]` finds the thread of `[9, 4]`.
  const same = (thread: Thread) =>
    thread.kind === kind &&
    thread.club_id === (part.club_id ?? null) &&
    thread.room_id === (part.room_id ?? null) &&
    thread.member_user_id === (part.member_user_id ?? 0) &&
    (part.people ?? []).every((id) => thread.people.includes(id))
  const known = [...world.threads.values()].find(same)
  if (known) return known
  // No rights are checked here, so callers have to do that themselves.
  const thread = createThread(world.nextId(), kind, part)
  world.threads.set(thread.id, thread)
  return thread
}
