import { randomUUID } from 'node:crypto'
import type { World } from '../../world'
import { createMessage, type Message } from '../../world/threads'
import type { Verdict } from './pictures'
import { readOutgoing } from './routes'
import type { Chat, Outgoing } from './service'
import { participants, threadFor } from './threads'

export interface ToolStep {
  id: string
  tool?: string
  label: string
  done_label?: string
  state: 'running' | 'done' | 'error'
}

export type ChatControls = ReturnType<typeof createChatControls>

/** Functions by which people without a client, and the AI steward, take part in conversations. */
export function createChatControls(world: World, chat: Chat) {
  function person(userId: number) {
    const user = world.user(userId)
    if (!user) throw new Error(`no user ${userId}`)
    return user
  }

  function thread(id: number) {
    const found = world.threads.get(id)
    if (!found) throw new Error(`no conversation ${id}`)
    return found
  }

  const pushTyping = (id: number, state: { active: boolean; tool_step?: ToolStep }) =>
    world.hub.push(participants(world, thread(id)), {
      type: 'push.steward.typing',
      conversation_id: id,
      ...state,
    })

  return {
    // These return the id of a conversation, and create it if there is none yet.
    direct: (userId: number, peerId: number) => chat.directThread(person(userId), peerId).id,
    ofRoom: (roomId: number) => chat.roomThread(roomId).id,
    ofClub: (clubId: number) => threadFor(world, 'club', { club_id: clubId }).id,
    ofService: (clubId: number, memberId: number) =>
      threadFor(world, 'club_service', { club_id: clubId, member_user_id: memberId }).id,

    messages: (id: number): readonly Message[] => thread(id).messages,
    /** The conversation as the user's list shows it. */
    row: (id: number, userId: number) => chat.view(thread(id), person(userId)),

    /** Sends a message under the same rules as a client. A token like `<@7>` mentions the user with this id. */
    say(userId: number, id: number, content: string | Partial<Outgoing>) {
      const part = typeof content === 'string' ? { body: content } : content
      const mentions = [...(part.body ?? '').matchAll(/<@(\d+)>/g)].map(([, called]) => Number(called))
      return chat.send(person(userId), id, readOutgoing({ client_msg_id: randomUUID(), mentions, ...part }))
    },
    type: (userId: number, id: number) => chat.typing(person(userId), id),
    read: (userId: number, id: number, seq = Infinity) => chat.read(person(userId), id, seq),
    revoke: (userId: number, messageId: number) => chat.revoke(person(userId), messageId),
    /** Adds a message of any kind without checking any rules. */
    post: (id: number, part: Partial<Message>) => chat.post(thread(id), part),

    /** Adds this many texts, "第 <seq> 条", without telling any client: old messages, or those missed while offline. */
    fill(id: number, count: number, senderId: number) {
      const filled = thread(id)
      for (let added = 0; added < count; added++) {
        const message = createMessage(world.clock, filled, world.nextId(), { sender_user_id: senderId })
        filled.messages.push({ ...message, body: `第 ${message.seq} 条` })
      }
      chat.touch(filled)
    },

    /** The user's next messages are stored, but the connection breaks before the answer arrives. */
    loseAnswers: (userId: number, times = 1) => void chat.answersToLose.set(userId, times),
    /** Sets how the processing of the next picture ends. */
    judgeNextPicture: (verdict: Verdict) => void chat.pictures.verdicts.push(verdict),

    steward: {
      type: (id: number, step?: ToolStep) => pushTyping(id, { active: true, tool_step: step }),
      /** With the payload `{ network_repair: 'auth' }`, the message is a repair card. */
      say: (id: number, body: string, payload: Record<string, unknown> = {}) =>
        chat.post(thread(id), { sender_is_steward: true, body, payload }),
      /** Asks the member's client to look at its network. */
      inspect: (id: number) =>
        world.hub.push(thread(id).member_user_id, {
          type: 'push.repair.inspect_request',
          conversation_id: id,
        }),
    },
  }
}
