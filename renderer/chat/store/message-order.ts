import type { ChatMessage } from '@vostrala/api/records/chat'

export const LIST_CAP = 400

export const isConfirmed = (message: ChatMessage): boolean => message.seq > 0
export const lowestSeq = (list: readonly ChatMessage[]): number => list.find(isConfirmed)?.seq ?? 0
export const highestSeq = (list: readonly ChatMessage[]): number => list.findLast(isConfirmed)?.seq ?? 0
export const createdAt = (message: ChatMessage): number => Date.parse(message.created_at)
export const bySeq = (a: ChatMessage, b: ChatMessage): number => a.seq - b.seq

function overlay(held: ChatMessage, incoming: ChatMessage): ChatMessage {
  const { status: _status, error: _error, local_image_url: _preview, ...message } = { ...held, ...incoming }
  const preview = incoming.id > 0 ? undefined : incoming.local_image_url
  return preview ? { ...message, local_image_url: preview } : message
}

/** Returns the list with the incoming messages. Each one replaces its earlier copy, or is added at the end. */
export function upsertMessages(
  list: readonly ChatMessage[],
  incoming: readonly ChatMessage[],
): ChatMessage[] {
  const merged = [...list]
  const byId = new Map<number, number>()
  const byClientId = new Map<string, number>()
  function index({ id, client_msg_id }: ChatMessage, at: number) {
    if (id > 0) byId.set(id, at)
    if (client_msg_id) byClientId.set(client_msg_id, at)
  }
  merged.forEach(index)

  for (const message of incoming) {
    const sameSend = byClientId.get(message.client_msg_id)
    const stored = sameSend !== undefined && merged[sameSend]!.id > 0
    // A stored message is never replaced by its local copy, nor by another message with the same client id.
    if (stored && !message.id) continue
    const at = byId.get(message.id) ?? (stored ? undefined : sameSend) ?? merged.length
    const held = merged[at]
    merged[at] = held ? overlay(held, message) : message
    index(message, at)
  }
  return merged
}

/** Keeps a waiting message below the user's sent messages, to which the server may have given later dates. */
function afterOwnMessages(local: ChatMessage, confirmed: readonly ChatMessage[]): ChatMessage {
  if (local.status !== 'pending') return local
  const own = confirmed.findLast(({ sender_user_id }) => sender_user_id === local.sender_user_id)
  const overtaken = own && createdAt(own) >= createdAt(local)
  return overtaken ? { ...local, created_at: new Date(createdAt(own) + 1).toISOString() } : local
}

/** Sorts confirmed messages by `seq`. Each local message stands before the first confirmed one that isn't older. */
export function orderMessages(list: readonly ChatMessage[]): ChatMessage[] {
  const confirmed = list.filter(isConfirmed).sort(bySeq)
  const local = list
    .filter((message) => !isConfirmed(message))
    .map((message) => afterOwnMessages(message, confirmed))
    .sort((a, b) => createdAt(a) - createdAt(b))
  const ordered: ChatMessage[] = []
  for (const message of confirmed) {
    while (local[0] && createdAt(local[0]) <= createdAt(message)) ordered.push(local.shift()!)
    ordered.push(message)
  }
  return [...ordered, ...local]
}

/** Limits the length of a list. Local messages always stay, because they exist nowhere else. */
export function capMessages(list: ChatMessage[], keep: 'oldest' | 'newest'): ChatMessage[] {
  if (list.length <= LIST_CAP) return list
  const local = list.filter((message) => !isConfirmed(message))
  const confirmed = list.filter(isConfirmed)
  const room = Math.max(0, LIST_CAP - local.length)
  return [
    ...(keep === 'oldest' ? confirmed.slice(0, room) : confirmed.slice(confirmed.length - room)),
    ...local,
  ]
}
