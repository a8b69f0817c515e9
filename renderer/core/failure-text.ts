import { ApiError } from '@vostrala/api/error'
import { diagnosticsVisible } from './diagnostics-mode'
import { SocketError } from './socket/pending-requests'

export const hasChinese = (text: string) => /\p{Script=Han}/u.test(text)

/** Returns "读取失败" for "读取失败：EACCES: permission denied, open '/home/张三'". Text in quotes is a name or a path. */
const chinesePart = (text: string): string =>
  text
    .replace(/(['"]).*?\1|（[^）\p{Script=Han}]*）/gsu, '')
    .split(/(?<=[：:\n])/)
    .filter(hasChinese)
    .join('')
    .replace(/[：:\s]+$/, '')
    .trimStart()

/** Whether the server wrote this message for the user. Such messages are Chinese; an English one comes from a fault. */
const isForUser = (failure: unknown, message: string) =>
  (failure instanceof ApiError || failure instanceof SocketError) && hasChinese(message)

/**
 * Returns why something failed, for the user: the server's own message, or the Chinese part of any other message.
 * Diagnostics mode shows the whole message. `failure` may be a text, if only the message was passed on.
 */
export function failureText(failure: unknown, otherwise: string): string {
  const message = failure instanceof Error ? failure.message : typeof failure === 'string' ? failure : ''
  if (!message) return otherwise
  if (diagnosticsVisible.value || isForUser(failure, message)) return message
  const text = chinesePart(message)
  if (text !== message) console.warn('[failure]', failure)
  return text || otherwise
}
