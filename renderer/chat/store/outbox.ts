import type { ChatMessage, OutgoingKind, OutgoingMessage, SentMessage } from '@vostrala/api/records/chat'
import { api } from '../../core/api'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { refreshResources, type ResourceName } from '../../core/data'
import { failureText } from '../../core/failure-text'
import type { History } from './history'
import type { MessageLists } from './message-lists'
import type { Rows } from './rows'
import { signedInUserId, type ChatState } from './state'

const changedByCheckin: ResourceName[] = [
  'club-checkin',
  'club-campaigns',
  'ticket-batches',
  'ticket-status',
  'ticket-ledger',
]
export const refreshAfterCheckin = (): Promise<void> => refreshResources(changedByCheckin)

const IMAGE_FAILURE = '图片发送失败'

function reasonOf(error: unknown): string {
  const { fields } = (error ?? {}) as { fields?: Record<string, string> }
  return Object.values(fields ?? {}).find(Boolean) || failureText(error, '发送失败')
}

const contentOf: Record<OutgoingKind, (message: ChatMessage) => Partial<OutgoingMessage>> = {
  text: ({ body, mentions }) => ({ body, mentions }),
  sticker: ({ payload }) => ({ payload }),
  image: ({ image_id }) => ({ image_id: image_id ?? '' }),
  checkin: ({ payload }) => ({ payload }),
}

function outgoingOf(message: ChatMessage): OutgoingMessage {
  const kind = message.kind as OutgoingKind
  return { kind, ...contentOf[kind](message), client_msg_id: message.client_msg_id }
}

/** Matches the local copy of a message until the server's copy has replaced it. */
const unconfirmed = (clientId: string) => (message: ChatMessage) =>
  message.client_msg_id === clientId && !message.id

/**
 * Sends the user's messages. They are shown at once, and sent one after the other in each conversation. The server
 * recognises a message by its client id, so a message that is sent again after a lost answer isn't stored twice.
 */
export function createOutbox(state: ChatState, lists: MessageLists, history: History, rows: Rows) {
  /** The waiting messages by conversation id. A conversation only has a queue while `pump` is sending. */
  const queues = new Map<number, OutgoingMessage[]>()
  const uploads = new Map<
    string,
    { conversationId: number; file: File; requestId: string; preview: string }
  >()

  function releaseUploads(isDone: (conversationId: number, clientId: string) => boolean) {
    for (const [clientId, { conversationId, preview }] of uploads) {
      if (!isDone(conversationId, clientId)) continue
      URL.revokeObjectURL(preview)
      uploads.delete(clientId)
    }
  }
  state.onReset(() => {
    releaseUploads(() => true)
    queues.clear()
  })

  function accept(id: number, outgoing: OutgoingMessage, sent: SentMessage) {
    const { checkin_reply, checkin_greeting, checkin_rewards, ...answer } = sent
    const all = [answer, checkin_reply, checkin_greeting, ...checkin_rewards].filter((one) => !!one)
    // The server answers a second check-in on the same day with the first one. The local copy of the second is removed.
    if (answer.client_msg_id !== outgoing.client_msg_id) {
      const isLocal = unconfirmed(outgoing.client_msg_id)
      const others = lists.listOf(id).filter((message) => !isLocal(message))
      lists.merge(id, [], others)
    }
    void history.receive(id, all)
    rows.bumpConversation(id, all.at(-1)!, answer.sender_user_id)
  }

  /** Whether a message has reached the server although the answer got lost. */
  async function hasArrived(id: number, clientId: string): Promise<boolean> {
    if (!lists.listOf(id).some(unconfirmed(clientId))) return true
    const stored = await history.findMessage(id, (held) => held.client_msg_id === clientId && held.id > 0)
    if (stored) rows.bumpConversation(id, stored)
    return stored !== null
  }

  async function deliver(id: number, outgoing: OutgoingMessage, isCurrent: () => boolean) {
    const upload = uploads.get(outgoing.client_msg_id)
    if (upload) {
      const image = await api.uploadMessageImage(id, upload.file, upload.requestId)
      if (!isCurrent()) return
      if (image.status !== 'ready') throw new Error(IMAGE_FAILURE)
      outgoing = { ...outgoing, image_id: image.id }
    }
    const sent = await state
      .transport()
      .send(id, outgoing)
      .catch(async (error: unknown) => {
        if (isOutcomeUnknown(error) && (await hasArrived(id, outgoing.client_msg_id))) return null
        throw error
      })
    if (!isCurrent()) return
    if (sent) accept(id, outgoing, sent)
    if (outgoing.kind === 'checkin' || sent?.kind === 'checkin') void refreshAfterCheckin()
  }

  async function pump(id: number, queue: OutgoingMessage[]) {
    const isCurrent = state.begin()
    queues.set(id, queue)
    for (let outgoing; (outgoing = queue.shift());) {
      try {
        await deliver(id, outgoing, isCurrent)
      } catch (cause) {
        const error = outgoing.kind === 'image' ? IMAGE_FAILURE : reasonOf(cause)
        // A push may already have confirmed the message. If it were shown as failed, the user would send it again.
        if (isCurrent()) lists.patch(id, unconfirmed(outgoing.client_msg_id), { status: 'failed', error })
      }
      if (!isCurrent()) return
      releaseUploads((conversationId, clientId) => !lists.listOf(conversationId).some(unconfirmed(clientId)))
    }
    queues.delete(id)
  }

  function submit(id: number, local: ChatMessage, outgoing: OutgoingMessage) {
    const { error: _error, ...message } = local
    const isLocal = unconfirmed(local.client_msg_id)
    const others = lists.listOf(id).filter((held) => !isLocal(held))
    lists.merge(id, [{ ...message, created_at: new Date().toISOString(), status: 'pending' }], others)
    const queue = queues.get(id)
    if (queue) queue.push(outgoing)
    else void pump(id, [outgoing])
  }

  function enqueue(id: number, message: Partial<OutgoingMessage>): void {
    const outgoing = { ...message, client_msg_id: message.client_msg_id || crypto.randomUUID() }
    const { kind = 'text', body = '', payload = {}, mentions = [], client_msg_id } = outgoing
    const local: ChatMessage = {
      id: 0,
      seq: 0,
      conversation_id: id,
      sender_user_id: signedInUserId(),
      kind,
      body,
      payload,
      image_id: kind === 'image' ? (outgoing.image_id ?? null) : null,
      image: null,
      local_image_url: uploads.get(client_msg_id)?.preview,
      moderation: 'pass',
      mentions,
      client_msg_id,
      revoked_at: null,
      created_at: '',
    }
    submit(id, local, { ...outgoing, kind })
  }

  function enqueueImage(id: number, file: File): void {
    const clientId = crypto.randomUUID()
    const preview = URL.createObjectURL(file)
    uploads.set(clientId, { conversationId: id, file, requestId: crypto.randomUUID(), preview })
    enqueue(id, { kind: 'image', image_id: '', client_msg_id: clientId })
  }

  function retry(id: number, clientId: string): void {
    const message = lists.listOf(id).find(unconfirmed(clientId))
    if (message?.status === 'failed') submit(id, message, outgoingOf(message))
  }

  return { enqueue, enqueueImage, retry, isSending: (id: number) => queues.has(id) }
}
