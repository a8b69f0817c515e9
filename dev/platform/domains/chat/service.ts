import type { ConversationListResult, MessageHistoryPage, SentMessage } from '@vostrala/api/records/chat'
import { refuse } from '../../http/refusal'
import type { World } from '../../world'
import type { User } from '../../world/people'
import { createMessage, type Message, type Thread } from '../../world/threads'
import type { Checkins } from '../clubs/checkins'
import { isBlockedBetween } from '../social'
import { conversationRow } from './rows'
import { participants, readableThread, readerOf, threadFor, writableThread } from './threads'

export interface Outgoing {
  kind: string
  body: string
  payload: Record<string, unknown>
  image_id: string | null
  mentions: number[]
  client_msg_id: string
}

/** Lists show the last message by its text, so these lines have one too. */
const events = { join: ' 上车了', leave: ' 下车了', kick: ' 被移出了房间', stream: ' 设置了直播地址' }

const SENDABLE = ['text', 'sticker', 'image', 'checkin']
const TEXT_LIMIT = 2_000

/** Conversations and their messages; HTTP and the socket use the same operations. */
export function createChat(world: World, checkins: Checkins) {
  const images = new Map<string, { width: number; height: number; type: string; bytes: Buffer }>()
  let revision = 1

  const touch = (thread: Thread) => void (thread.revision = ++revision)
  const hint = (thread: Thread) =>
    thread.member_user_id ? { service_member_user_id: thread.member_user_id } : {}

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
      reader.left = false
      if (userId === message.sender_user_id) reader.read = message.seq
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
      ...hint(thread),
    })
    return message
  }

  function answerCheckin(thread: Thread, user: User, message: Message): SentMessage {
    const { result, greeting, rewards } = checkins.record(user, thread.club_id ?? 0)
    const say = (kind: string, payload: Record<string, unknown>) => post(thread, { kind, payload })
    return {
      ...message,
      checkin_reply: say('checkin_result', result),
      checkin_greeting: greeting ? say('checkin_greeting', { text: greeting }) : undefined,
      checkin_rewards: rewards.map((payload) => say('checkin_reward', payload)),
    }
  }

  const roomThread = (roomId: number) => threadFor(world, 'room', { room_id: roomId })

  return {
    images,
    post,
    touch,
    roomThread,
    directThread(user: User, peerId: number): Thread {
      const peer = world.user(peerId)
      if (!peer || peer === user) refuse(404, 'player_not_found', '找不到这位玩家')
      if (isBlockedBetween(world, user.id, peer.id)) refuse(403, 'blocked', '暂时无法和对方聊天')
      return threadFor(world, 'direct', { people: [user.id, peer.id] })
    },
    /** The club's channel, for who may write there. */
    clubThread(user: User, clubId: number): Thread {
      return writableThread(world, threadFor(world, 'club', { club_id: clubId }).id, user.id)
    },
    view: (thread: Thread, user: User) => conversationRow(world, thread, user.id),

    list(user: User, since: string, only: number | null): ConversationListResult {
      const mine = [...world.threads.values()].filter(
        (thread) => participants(world, thread).includes(user.id) && !readerOf(thread, user.id).left,
      )
      const changed = mine.filter(
        (thread) => (only === null || thread.id === only) && thread.revision > (Number(since) || 0),
      )
      return {
        items: changed.map((thread) => conversationRow(world, thread, user.id)),
        cursor: String(revision),
        service_conversation_ids: mine.filter((thread) => thread.member_user_id).map((thread) => thread.id),
      }
    },

    history(
      user: User,
      id: number,
      bounds: { after?: number; before?: number; limit?: number },
    ): MessageHistoryPage {
      const { messages } = readableThread(world, id, user.id)
      const limit = Math.min(bounds.limit || 50, 100)
      const within = messages.filter(
        ({ seq }) => seq > (bounds.after || 0) && seq < (bounds.before || Number.POSITIVE_INFINITY),
      )
      return {
        items: bounds.after ? within.slice(0, limit) : within.slice(-limit),
        last_seq: messages.at(-1)?.seq ?? 0,
      }
    },

    send(user: User, id: number, outgoing: Outgoing): SentMessage {
      const thread = writableThread(world, id, user.id)
      const { kind, body, client_msg_id } = outgoing
      // A repeated send after a lost answer must not say the same thing twice.
      const sent = thread.messages.find(
        (message) =>
          client_msg_id && message.client_msg_id === client_msg_id && message.sender_user_id === user.id,
      )
      if (sent) return sent
      if (!SENDABLE.includes(kind)) refuse(400, 'kind_unknown', '不支持这种消息')
      if (kind === 'text' && !body.trim()) refuse(400, 'empty_message', '说点什么再发送')
      if (body.length > TEXT_LIMIT) refuse(400, 'message_too_long', `消息不能超过 ${TEXT_LIMIT} 字`)
      const peer = thread.people.find((person) => person !== user.id)
      if (peer && isBlockedBetween(world, user.id, peer)) refuse(403, 'blocked', '对方暂时收不到你的消息')
      const picture = kind === 'image' ? images.get(outgoing.image_id ?? '') : undefined
      if (kind === 'image' && !picture) refuse(400, 'image_not_found', '图片不存在')
      if (kind === 'checkin') checkins.check(user, thread)
      const message = post(thread, {
        ...outgoing,
        sender_user_id: user.id,
        sender_nickname: user.nickname,
        image: picture ? { width: picture.width, height: picture.height } : null,
      })
      return kind === 'checkin' ? answerCheckin(thread, user, message) : message
    },

    read(user: User, id: number, seq: number) {
      const thread = readableThread(world, id, user.id)
      const reader = readerOf(thread, user.id)
      reader.read = Math.max(reader.read, Math.min(seq, thread.messages.at(-1)?.seq ?? 0))
      touch(thread)
      world.hub.push(user.id, {
        type: 'push.conv.read',
        conversation_id: id,
        last_read_seq: reader.read,
        ...hint(thread),
      })
    },

    revoke(user: User, messageId: number) {
      const thread = [...world.threads.values()].find((entry) =>
        entry.messages.some((message) => message.id === messageId),
      )
      const message = thread?.messages.find((entry) => entry.id === messageId)
      if (!thread || !message) refuse(404, 'message_not_found', '消息不存在')
      if (message.sender_user_id !== user.id && !world.isStaff(user.id, thread.club_id)) {
        refuse(403, 'not_your_message', '只能撤回自己的消息')
      }
      message.revoked_at = world.clock.iso()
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
      world.hub.push(others, { type: 'push.typing', conversation_id: id, user_id: user.id })
    },

    /** What happened in a room, as a line of its chat. */
    announce(roomId: number, event: keyof typeof events, userId: number) {
      const thread = roomThread(roomId)
      const body = `${world.user(userId)?.nickname ?? '有人'}${events[event]}`
      post(thread, { kind: 'system', body, payload: { event, user_id: userId } })
    },
  }
}

export type Chat = ReturnType<typeof createChat>
