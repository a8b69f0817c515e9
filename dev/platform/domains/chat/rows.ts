/*
 * Computes the rows of the conversation list from threads, as one user sees them. A row combines
 * the thread's messages with the user's reader state, so the same thread gives different unread
 * counts and peers to different users. Rows name people by id, and `peopleInRows` collects those
 * ids so that a reply can carry each person once.
 */
import type { Conversation } from '@vostrala/api/records/chat'
import type { World } from '../../world'
import type { Message, Thread } from '../../world/threads'
import { personRow, presenceOf } from '../person'
import { readerOf } from './threads'

/**
 * `unreadOf` tests for `club_service` alone, so unread messages in a `club_ai_consult` are counted
 * as in ordinary chats.
 */
const isService = (thread: Thread) => thread.kind === 'club_service' || thread.kind === 'club_ai_consult'
const isCheckin = (message: Message) => message.kind.startsWith('checkin')

function unreadOf(thread: Thread, userId: number, read: number): number {
  const newer = thread.messages.filter((message) => message.seq > read)
  if (thread.kind !== 'club_service')
    return newer.filter((message) => message.sender_user_id !== userId).length
  // In a service conversation, only messages from the other side count as unread, and check-ins don't.
  const onMemberSide = thread.member_user_id === userId
  // A message is unread if its sender and the reader are on different sides. Say member 7 writes
  // once, then stewards 9 and 12 once each, all after the read mark: the member has 2 unread, and
  // each steward has 1, since a colleague's answer doesn't count.
  return newer.filter(
    (message) =>
      !message.revoked_at &&
      message.moderation === 'pass' &&
      !isCheckin(message) &&
      (message.sender_user_id === thread.member_user_id) !== onMemberSide,
  ).length
}

/** Returns the people whose ids are in a reply. Clients take their names and pictures from here. */
export const peopleOf = (world: World, ids: (number | null)[]) =>
  [...new Set(ids)].flatMap((id) => world.user(id) ?? []).map((user) => personRow(world, user))

/**
 * Ids without a user, such as a `peer_user_id` of 0, drop out in `peopleOf`.
 */
export const peopleInRows = (world: World, rows: Conversation[]) =>
  peopleOf(
    world,
    rows.flatMap((row) => [row.peer_user_id, row.service_member_user_id, row.last_sender_user_id]),
  )

/** One row of the conversation list as this user sees it. */
export function conversationRow(world: World, thread: Thread, userId: number): Conversation {
  const reader = readerOf(thread, userId)
  const last = thread.messages.findLast((message) => !message.revoked_at)
  // `last` feeds the preview, while `talk` also skips check-ins and drives `last_activity_at` and
  // `service_pending`. A member's question at seq 8 with `resolved_seq` 5 is pending. It stops
  // being so when staff answer or `resolved_seq` reaches 8.
  const talk = thread.messages.findLast((message) => !message.revoked_at && !isCheckin(message))
  const club = world.club(thread.club_id)
  const room = world.rooms.get(thread.room_id ?? 0)
  // Counts revoked messages too, since they keep their place in the thread.
  const seq = thread.messages.at(-1)?.seq ?? 0
  return {
    id: thread.id,
    kind: thread.kind,
    peer_user_id: thread.people.find((id) => id !== userId) ?? 0,
    club_id: thread.club_id,
    club_name: club?.name ?? null,
    club_avatar_url: club?.avatar_url ?? null,
    room_id: thread.room_id,
    room_title: room?.title ?? null,
    room_status: room ? (room.closed ? 'closed' : 'open') : null,
    service_member_user_id: thread.member_user_id,
    service_member_online: isService(thread)
      ? presenceOf(world, thread.member_user_id) === 'online'
      : undefined,
    service_pending:
      isService(thread) && talk?.sender_user_id === thread.member_user_id && talk.seq > thread.resolved_seq,
    ai_paused_until: thread.ai_paused_until,
    last_seq: seq,
    last_read_seq: reader.read,
    last_mention_seq: reader.mention,
    last_message_at: last?.created_at ?? null,
    last_activity_at: talk?.created_at ?? null,
    last_body: last?.body ?? '',
    last_kind: last?.kind ?? '',
    last_sender_user_id: last?.sender_user_id ?? null,
    last_sender_is_steward: last?.sender_is_steward ?? false,
    unread: unreadOf(thread, userId, reader.read),
    muted: reader.muted,
    pinned: reader.pinned,
  }
}
