import type { MessageNotification } from '../../bridge'
import { isId, isRecord, isText } from '../ipc/read'

const LONGEST_TITLE = 160
const LONGEST_BODY = 2048
const LONGEST_ADDRESS = 2048

const kinds: readonly unknown[] = ['message', 'invite', 'mention'] satisfies MessageNotification['kind'][]

/** Returns an empty text for an invalid address: a notification without its picture is still worth showing. */
function readAvatarUrl(value: unknown): string {
  if (!isText(value) || value.length > LONGEST_ADDRESS || !URL.canParse(value)) return ''
  const { protocol, username, password, href } = new URL(value)
  return ['http:', 'https:'].includes(protocol) && !username && !password ? href : ''
}

export function readNotification(payload: unknown): Required<MessageNotification> | null {
  if (!isRecord(payload)) return null
  const { userId, conversationId, seq, title, body, kind, silent, avatarUrl } = payload
  if (!isId(userId) || !isId(conversationId) || !isId(seq)) return null
  if (!isText(title) || title.trim() === '' || !isText(body) || !kinds.includes(kind)) return null
  return {
    userId,
    conversationId,
    seq,
    title: title.slice(0, LONGEST_TITLE),
    body: body.slice(0, LONGEST_BODY),
    kind: kind as MessageNotification['kind'],
    silent: silent === true,
    avatarUrl: readAvatarUrl(avatarUrl),
  }
}
