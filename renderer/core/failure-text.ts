import { ApiError } from '@vostrala/api/error'
import { diagnosticsVisible } from './diagnostics-mode'
import { SocketError } from './socket/pending-requests'

/** "读取失败" of "读取失败：EACCES: permission denied, open '/home/张三'": what stands in quotes is a name or a path. */
const chinesePart = (text: string): string =>
  text
    .replace(/(['"]).*?\1|（[^）\p{Script=Han}]*）/gsu, '')
    .split(/(?<=[：:\n])/)
    .filter((clause) => /\p{Script=Han}/u.test(clause))
    .join('')
    .replace(/[：:\s]+$/, '')
    .trimStart()

/**
 * Why something failed, for the user: what the server says as it stands, and of anybody else's words the Chinese ones.
 * In diagnostics mode they are shown whole.
 */
export function failureText(failure: unknown, otherwise: string): string {
  if (!(failure instanceof Error) || !failure.message) return otherwise
  const { message } = failure
  if (diagnosticsVisible.value || failure instanceof ApiError || failure instanceof SocketError)
    return message
  const text = chinesePart(message)
  if (text !== message) console.warn('[failure]', failure)
  return text || otherwise
}
