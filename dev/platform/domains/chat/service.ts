/*
 * Runs the conversations: it stores messages, tracks who has read what and pushes changes to
 * connected clients. A sent message goes through `store`, which checks it, then `post`, which
 * appends it, updates the readers and pushes it, and then to the listeners. The closures share one
 * `revision` counter; changes stamp a thread with its next value through `touch`, and `list`
 * compares these stamps with the client's cursor. Threads, users and connections themselves live
 * in `world`.
 */
import type { SentMessage } from '@vostrala/api/records/chat'
import type { Sent } from '@vostrala/api/records/page'
import { refuse } from '../../http/refusal'
import type { World } from '../../world'
import { MINUTE } from '../../world/clock'
import type { User } from '../../world/people'
import { createMessage, type Message, type Thread } from '../../world/threads'
import type { Checkins } from '../clubs/checkins'
import { isBlockedBetween } from '../social'
import { createPictures } from './pictures'
import { conversationRow, peopleInRows, peopleOf } from './rows'
import { messageById, participants, readableThread, readerOf, threadFor, writableThread } from './threads'

/**
 * What a client asks to send, as `readOutgoing` has shaped it. `store` still has to check the
 * values and adds the sender and the size of the image.
 */
export interface Outgoing {
  kind: string
  body: string
  payload: Record<string, unknown>
  image_id: string | null
  /**
   * User ids; 0 stands for everybody in the conversation.
   */
  mentions: number[]
  /**
   * Chosen by the client and repeated when it sends again, so `store` can recognise the message.
   */
  client_msg_id: string
}

/** The texts of system messages. They are needed because lists show the text of the last message. */
const events = { join: ' 上车了', leave: ' 下车了', kick: ' 被移出了房间', stream: ' 设置了直播地址' }

/**
 * Other kinds, such as `system` or `checkin_result`, enter a conversation through `post` and can't
 * be sent by clients.
 */
const SENDABLE = ['text', 'sticker', 'image', 'checkin']
/**
 * Compared with the string's length in UTF-16 units, so many emoji count as two. A length of 2000
 * passes and 2001 is refused.
 */
const TEXT_LIMIT = 2_000
const REVOKE_TIME = 2 * MINUTE

/** Conversations and their messages; HTTP and the socket use the same operations. */
export function createChat(world: World, checkins: Checkins) {
  const pictures = createPictures(world)
  // Called by `store`, not by `post`, so room announcements and check-in answers don't reach them.
  const listeners: ((thread: Thread, message: Message) => void)[] = []
  /** By user: how many of the next messages are stored although their answer gets lost. */
  const answersToLose = new Map<number, number>()
  let revision = 1

  // Gives the thread the highest number so far. If the counter goes from 7 to 8, a client with the
  // cursor 7 gets the thread from `list`, and one with the cursor 8 doesn't.
  const touch = (thread: Thread) => void (thread.revision = ++revision)
  const hint = (thread: Thread) =>
    thread.member_user_id ? { service_member_user_id: thread.member_user_id } : {}

  // `payload.user_id` is included because the lines from `announce` name their person there and
  // give no sender.
  const peopleIn = (messages: Message[]) =>
    peopleOf(
      world,
      messages.flatMap(({ sender_user_id, mentions, payload }) => [
        sender_user_id,
        ...mentions,
        Number(payload.user_id),
      ]),
    )

  // Adds the connections that preview the conversation, so users outside a club see new messages
  // in the channel they are looking at.
  function watchers(thread: Thread): number[] {
    const looking = [...world.hub.connections].filter((connection) => connection.preview === thread.id)
    return [...participants(world, thread), ...looking.map((connection) => connection.userId)]
  }

  /** Adds a message and tells everybody who sees the conversation. */
  function post(thread: Thread, part: Partial<Message>): Message {
    const message = createMessage(world.clock, thread, world.nextId(), part)
    thread.messages.push(message)
    touch(thread)
    for (const userId of participants(world, thread)) {
      const reader = readerOf(thread, userId)
      // A new message brings the conversation back for participants who had hidden it.
      reader.left = false
      // Nobody's own message counts as unread for them, and nothing before it either.
      if (userId === message.sender_user_id) reader.read = message.seq
      // With the mentions `[0]`, each participant except the sender gets the mention push, ahead
      // of the message itself.
      const called = message.mentions.includes(userId) || message.mentions.includes(0)
      if (!called || userId === message.sender_user_id) continue
      reader.mention = message.seq
      world.hub.push(userId, {
        type: 'push.mention',
        conversation_id: thread.id,
        seq: message.seq,
        preview: message.body,
        from_user_id: message.sender_user_id,
        from_nickname: message.sender_nickname,
        ...hint(thread),
      })
    }
    world.hub.push(watchers(thread), {
      type: 'push.message',
      conversation_id: thread.id,
      message,
      people: peopleIn([message]),
      ...hint(thread),
    })
    return message
  }

  // Posts the answers after the member's own message: the result, the greeting if there is one,
  // then the rewards. A greeting and two rewards make four more messages. The reply is a copy with
  // the answers attached, so the stored message stays as it was.
  function answerCheckin(thread: Thread, user: User, message: Message): Sent<SentMessage> {
    const { result, greeting, rewards } = checkins.record(user, thread.club_id ?? 0)
    const say = (kind: string, payload: Record<string, unknown>) => post(thread, { kind, payload })
    return {
      ...message,
      checkin_reply: say('checkin_result', result),
      checkin_greeting: greeting ? say('checkin_greeting', { text: greeting }) : undefined,
      checkin_rewards: rewards.map((payload) => say('checkin_reward', payload)),
    }
  }

  function store(user: User, id: number, outgoing: Outgoing): Sent<SentMessage> {
    const thread = writableThread(world, id, user.id)
    const { kind, body, payload, client_msg_id } = outgoing
    // Without this id a repeated message couldn't be told from a new one.
    if (!client_msg_id) refuse(400, 'invalid_argument', '缺少消息编号')
    // A client that missed the answer sends the message again. It must not appear twice.
    const sent = thread.messages.findLast(
      (message) => message.client_msg_id === client_msg_id && message.sender_user_id === user.id,
    )
    // Comes before the other checks, so a repeat succeeds even if the sender has been blocked
    // since. A repeated check-in gets its stored message and isn't recorded again.
    if (sent) return sent
    if (!SENDABLE.includes(kind)) refuse(400, 'kind_unknown', '不支持这种消息')
    if (kind === 'text' && !body.trim()) refuse(400, 'empty_message', '说点什么再发送')
    if (body.length > TEXT_LIMIT) refuse(400, 'message_too_long', `消息不能超过 ${TEXT_LIMIT} 字`)
    const pack = world.stickers.find(({ code }) => code === payload.pack)
    if (kind === 'sticker' && !pack?.stickers.some((sticker) => sticker.id === payload.id))
      refuse(400, 'sticker_not_found', '表情不存在')
    // When the thread lists no people, there is no peer and the block check is skipped.
    const peer = thread.people.find((person) => person !== user.id)
    if (peer && isBlockedBetween(world, user.id, peer)) refuse(403, 'blocked', '对方暂时收不到你的消息')
    // Refuses a picture that isn't ready or belongs to another user or conversation. Like the
    // check-in test below, it runs before `post`, so a refusal leaves the conversation unchanged.
    const image = kind === 'image' ? pictures.sizeToSend(outgoing.image_id, user.id, id) : null
    if (kind === 'checkin') checkins.check(user, thread, payload?.expected_day)
    const message = post(thread, {
      ...outgoing,
      sender_user_id: user.id,
      sender_nickname: user.nickname,
      image,
    })
    // Runs before the check-in is answered, so a message that a listener posts directly would
    // stand ahead of the result.
    for (const listener of listeners) listener(thread, message)
    return kind === 'checkin' ? answerCheckin(thread, user, message) : message
  }

  function markRead(thread: Thread, userId: number, seq: number) {
    const reader = readerOf(thread, userId)
    // Keeps the mark between its old value and the last message. With the mark at 9 and the last
    // seq at 12, 5 leaves 9, while 20 or Infinity gives 12.
    reader.read = Math.max(reader.read, Math.min(seq, thread.messages.at(-1)?.seq ?? 0))
    touch(thread)
    world.hub.push(userId, {
      type: 'push.conv.read',
      conversation_id: thread.id,
      last_read_seq: reader.read,
      ...hint(thread),
    })
  }

  const roomThread = (roomId: number) => threadFor(world, 'room', { room_id: roomId })

  return {
    pictures,
    answersToLose,
    post,
    /** Calls the listener for every new message that a person sends. */
    onSent: (listener: (typeof listeners)[number]) => void listeners.push(listener),
    touch,
    roomThread,
    directThread(user: User, peerId: number): Thread {
      const peer = world.user(peerId)
      if (!peer || peer === user) refuse(404, 'player_not_found', '找不到这位玩家')
      if (isBlockedBetween(world, user.id, peer.id)) refuse(403, 'blocked', '暂时无法和对方聊天')
      // `threadFor` ignores the order of the two ids. `readers` is empty just after creation, so
      // the other person's entry is hidden once and a later call doesn't hide it again.
      const thread = threadFor(world, 'direct', { people: [user.id, peer.id] })
      // The other person's list shows the conversation only after the first message.
      if (!thread.readers.size) readerOf(thread, peer.id).left = true
      return thread
    },
    /** Returns the club's channel. Refuses users who may not write there. */
    clubThread(user: User, clubId: number): Thread {
      return writableThread(world, threadFor(world, 'club', { club_id: clubId }).id, user.id)
    },
    view: (thread: Thread, user: User) => conversationRow(world, thread, user.id),
    /** Brings the conversation back into the user's list. */
    open(thread: Thread, user: User) {
      readerOf(thread, user.id).left = false
      // Needed so that the user's other clients find the conversation at their next `list`.
      touch(thread)
      const row = conversationRow(world, thread, user.id)
      return { ...row, conversation_summary: row, people: peopleInRows(world, [row]) }
    },

    list(user: User, since: string, only: number | null) {
      const mine = [...world.threads.values()].filter(
        (thread) => participants(world, thread).includes(user.id) && !readerOf(thread, user.id).left,
      )
      // An empty or unreadable `since` counts as 0.
      const changed = mine.filter(
        (thread) => (only === null || thread.id === only) && thread.revision > (Number(since) || 0),
      )
      const items = changed.map((thread) => conversationRow(world, thread, user.id))
      // `cursor` is the global counter, not the highest revision among the items, so it also
      // covers threads this user can't see. `service_conversation_ids` is built from `mine` and
      // stays complete when few rows have changed.
      return {
        items,
        people: peopleInRows(world, items),
        cursor: String(revision),
        service_conversation_ids: mine.filter((thread) => thread.member_user_id).map((thread) => thread.id),
      }
    },

    history(user: User, id: number, bounds: { after?: number; before?: number; limit?: number }) {
      const { messages } = readableThread(world, id, user.id)
      // A missing limit or 0 means 50, and anything above 100 becomes 100.
      const limit = Math.min(bounds.limit || 50, 100)
      const within = messages.filter(
        ({ seq }) => seq > (bounds.after || 0) && seq < (bounds.before || Number.POSITIVE_INFINITY),
      )
      // Both bounds are exclusive, and items stay in ascending order. With 200 messages and a
      // limit of 50, `after` 50 gives 51 to 100, `before` 100 gives 50 to 99, and no bounds give
      // 151 to 200.
      const items = bounds.after === undefined ? within.slice(-limit) : within.slice(0, limit)
      return { items, last_seq: messages.at(-1)?.seq ?? 0, people: peopleIn(items) }
    },

    send(user: User, id: number, outgoing: Outgoing): Sent<SentMessage> {
      const losing = answersToLose.get(user.id)
      if (!losing) return store(user, id, outgoing)
      // Counted down before storing, so a message that `store` refuses uses up one loss as well.
      answersToLose.set(user.id, losing - 1)
      // The socket is closed before the message is stored, so that the push of the message gets lost, too.
      world.hub.close(user.id, 1011)
      store(user, id, outgoing)
      // The message is stored by now. When the client repeats it with the same `client_msg_id` and
      // no losses are left, `store` returns the stored one.
      refuse(502, 'upstream_error', '服务暂时不可用')
    },

    read: (user: User, id: number, seq: number) => markRead(readableThread(world, id, user.id), user.id, seq),

    revoke(user: User, messageId: number) {
      const { thread, message } = messageById(world, messageId, user.id)
      // A room's chat takes the club from its room. A direct conversation has none, so the
      // sender's limits apply there.
      const club = world.club(thread.club_id ?? world.rooms.get(thread.room_id ?? 0)?.club_id ?? null)
      if (!message.sender_user_id || message.kind.startsWith('checkin'))
        refuse(400, 'not_revocable', '这条消息不能撤回')
      // The club's agents may revoke messages of others and at any age; stewards who aren't agents
      // may not.
      if (!club?.agents.includes(user.id)) {
        if (message.sender_user_id !== user.id) refuse(403, 'not_your_message', '只能撤回自己的消息')
        if (world.clock.now() - Date.parse(message.created_at) > REVOKE_TIME)
          refuse(403, 'revoke_too_late', '只能撤回两分钟内的消息')
      }
      // The message stays in the list without its content, so the numbering and the read marks
      // still hold.
      Object.assign(message, { revoked_at: world.clock.iso(), body: '', payload: {} })
      touch(thread)
      world.hub.push(watchers(thread), {
        type: 'push.message.revoked',
        conversation_id: thread.id,
        message_id: messageId,
        ...hint(thread),
      })
    },

    typing(user: User, id: number) {
      const thread = readableThread(world, id, user.id)
      const others = participants(world, thread).filter((person) => person !== user.id)
      // Nothing is stored and the thread isn't touched, so clients that aren't connected never
      // learn of it.
      world.hub.push(others, { type: 'push.typing', conversation_id: id, user_id: user.id })
    },

    /** Adds a line to a room's chat about something that happened in the room. */
    announce(roomId: number, event: keyof typeof events, userId: number) {
      const thread = roomThread(roomId)
      const body = `${world.user(userId)?.nickname ?? '有人'}${events[event]}`
      const { seq } = post(thread, { kind: 'system', body, payload: { event, user_id: userId } })
      // Whoever joins starts with nothing unread: if the line gets seq 31, the 30 messages before
      // it count as read, too.
      if (event === 'join') markRead(thread, userId, seq)
    },

    /** Marks the room's chat as read for users who have left the room, because they can't open it any more. */
    dropUnread(roomId: number, userIds: number[]) {
      for (const userId of userIds) markRead(roomThread(roomId), userId, Infinity)
    },
  }
}

export type Chat = ReturnType<typeof createChat>
