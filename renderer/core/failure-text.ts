import { ApiError } from '@vostrala/api/error'
import { diagnosticsVisible } from './diagnostics-mode'
import { SocketError } from './socket/pending-requests'

export const hasChinese = (text: string) => /\p{Script=Han}/u.test(text)

/** "读取失败" of "读取失败：EACCES: permission denied, open '/home/张三'": what stands in quotes is a name or a path. */
const chinesePart = (text: string): string =>
  text
    .replace(/(['"]).*?\1|（[^）\p{Script=Han}]*）/gsu, '')
    .split(/(?<=[：:\n])/)
    .filter(hasChinese)
    .join('')
    .replace(/[：:\s]+$/, '')
    .trimStart()

/** Whoever writes to the user knows what they are to read. Only a fault of the server speaks English there. */
const isForUser = (failure: unknown, message: string) =>
  (failure instanceof ApiError || failure instanceof SocketError) && hasChinese(message)

/**
 * Why something failed, for the user: the server's sentences as they stand, and of anybody else's words the Chinese
 * ones. In diagnostics mode they are shown whole. A `failure` that travelled without its error is a text.
 */
export function failureText(failure: unknown, otherwise: string): string {
  const message = failure instanceof Error ? failure.message : typeof failure === 'string' ? failure : ''
  if (!message) return otherwise
  if (diagnosticsVisible.value || isForUser(failure, message)) return message
  const text = chinesePart(message)
  if (text !== message) console.warn('[failure]', failure)
  return text || otherwise
}
