/*
 * Serves a club's service conversations and the lists of people in a conversation. Members and
 * staff share one thread per club and member, and the handlers check with `world.isStaff` who may
 * act for the club. Changes to the AI pause or the resolved mark are written to the thread first
 * and then go through `toldSettings`, which pushes the new state to the participants and returns
 * it.
 */
import type { MentionMembersPage, ServiceInboxItem, ServiceInboxReply } from '@vostrala/api/records/chat'
import type { Call } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { User } from '../../world/people'
import type { Thread } from '../../world/threads'
import { presenceOf } from '../person'
import type { Chat } from './service'
import { participants, readableThread, readerOf, threadFor } from './threads'

/** A club's service conversations, from the member's side and from the staff's. */
export function stewardRoutes(world: World, api: Routes, chat: Chat) {
  // Somebody outside the conversation is refused by `readableThread`; the member gets past it and
  // is refused here.
  function staffThread(call: Call, user: User): Thread {
    const thread = readableThread(world, call.id(), user.id)
    return world.isStaff(user.id, thread.club_id)
      ? thread
      : refuse(403, 'not_staff', '只有俱乐部管家可以这样做')
  }

  // Call it after changing the thread, because `chat.view` computes `service_pending` from the
  // present state. The pause and the pending flag are the same for everybody, but `muted` and
  // `pinned` are personal, so each participant gets a separate push.
  function toldSettings(thread: Thread, user: User) {
    chat.touch(thread)
    const { ai_paused_until, service_pending } = chat.view(thread, user)
    for (const userId of participants(world, thread)) {
      const { muted, pinned } = readerOf(thread, userId)
      const settings = { muted, pinned, ai_paused_until, service_pending }
      world.hub.push(userId, { type: 'push.conv.settings', conversation_id: thread.id, ...settings })
    }
    return { ai_paused_until, service_pending }
  }

  api.signedIn('POST /conversations/club-service/{clubID}', (call, user) => {
    const club = world.club(call.id('clubID')) ?? refuse(404, 'club_not_found', '俱乐部不存在')
    // A missing id or 0 means the user's own conversation. Opening one for another member takes
    // staff rights.
    const member = call.number('member_user_id') || user.id
    if (member !== user.id && !world.isStaff(user.id, club.id))
      refuse(403, 'not_staff', '你不是这个俱乐部的管家')
    const thread = threadFor(world, 'club_service', { club_id: club.id, member_user_id: member })
    const lastKind = thread.messages.at(-1)?.kind
    // Opening the check-in twice in a row adds one entry, since the second call finds it as the
    // last message. It is posted before `open`, so the returned row includes it.
    if (call.flag('checkin') && lastKind !== 'checkin_entry') chat.post(thread, { kind: 'checkin_entry' })
    return chat.open(thread, user)
  })

  api.signedIn('GET /clubs/{clubID}/service-conversations', (call, user): ServiceInboxReply => {
    const clubId = call.id('clubID')
    if (!world.isStaff(user.id, clubId)) refuse(403, 'not_staff', '你不是这个俱乐部的管家')
    const keyword = (call.query.get('keyword') ?? '').toLowerCase()
    // A missing parameter becomes 0, which means no filter. If an id is given, the keyword doesn't
    // limit the conversations.
    const only = Number(call.query.get('conversation_id'))
    // An empty keyword matches any existing user, because each nickname contains the empty string.
    // A passport id has to match in full.
    const matches = (id: number) => {
      const member = world.user(id)
      return !!member && (member.nickname.toLowerCase().includes(keyword) || member.passport_id === keyword)
    }
    const rows = [...world.threads.values()]
      .filter((thread) => thread.kind === 'club_service' && thread.club_id === clubId)
      .filter((thread) => (only ? thread.id === only : matches(thread.member_user_id)))
      .map((thread): ServiceInboxItem => {
        const member = world.user(thread.member_user_id)
        return {
          ...chat.view(thread, user),
          member_nickname: member?.nickname ?? '',
          member_avatar_url: member?.avatar_url ?? '',
          created_at: thread.messages[0]?.created_at,
        }
      })
    // Lets staff find members who have no conversation yet. Without a keyword the list stays
    // empty, although the conversations above are then all shown.
    const members = world.memberships
      .filter((entry) => entry.club_id === clubId && keyword && matches(entry.user_id))
      .flatMap((entry) => world.user(entry.user_id) ?? [])
      .map(({ id, nickname, avatar_url, passport_id }) => ({
        user_id: id,
        nickname,
        avatar_url,
        passport_id,
      }))
    // `member_total` counts the matches before they are cut into pages.
    return { ...call.page(rows), members: call.page(members).items, member_total: members.length }
  })

  api.signedIn('GET /conversations/{id}/participants', (call, user) => ({
    items: participants(world, readableThread(world, call.id(), user.id)).flatMap((id) => {
      const person = world.user(id)
      return person
        ? [
            {
              user_id: id,
              nickname: person.nickname,
              avatar_url: person.avatar_url,
              presence: presenceOf(world, id),
            },
          ]
        : []
    }),
  }))

  api.signedIn('GET /conversations/{id}/mention-members', (call, user): MentionMembersPage => {
    const thread = readableThread(world, call.id(), user.id)
    const query = (call.query.get('q') ?? '').toLowerCase()
    // The cursor is the last user id of the previous page, and a missing one becomes 0.
    const after = Number(call.query.get('after'))
    const only = Number(call.query.get('user_id'))
    // Sorting by id is what makes the cursor work: a page continues with the ids above it. 45
    // matches come as 20, 20 and 5.
    const found = participants(world, thread)
      .filter((id) => id > after && id !== user.id && (!only || id === only))
      .filter((id) => world.user(id)?.nickname.toLowerCase().includes(query))
      .sort((one, other) => one - other)
    const items = found.slice(0, 20).map((id) => ({
      user_id: id,
      nickname: world.user(id)?.nickname,
      avatar_url: world.user(id)?.avatar_url,
    }))
    // In a room the host may call everybody, elsewhere the club's staff.
    const room = world.rooms.get(thread.room_id ?? 0)
    return {
      items,
      can_mention_all: room ? room.host_user_id === user.id : world.isStaff(user.id, thread.club_id),
      next_cursor: found.length > 20 ? found[19] : 0,
    }
  })

  api.signedIn('POST /conversations/{id}/ai-reply', (call, user) => {
    const thread = staffThread(call, user)
    // The pause gets an end 30 minutes ahead (1,800,000 ms); without the flag it is lifted at
    // once.
    thread.ai_paused_until = call.flag('paused') ? world.clock.iso(30 * 60_000) : null
    return toldSettings(thread, user)
  })

  api.signedIn('POST /conversations/{id}/resolve', (call, user) => {
    const thread = staffThread(call, user)
    // Covers everything up to now. The member's next message has a higher seq and makes the
    // conversation pending again.
    thread.resolved_seq = thread.messages.at(-1)?.seq ?? 0
    return toldSettings(thread, user)
  })
}
