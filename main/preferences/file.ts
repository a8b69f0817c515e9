import path from 'node:path'
import { isRecord } from '../ipc/read'
import { errorCodeOf } from '../system/error-code'
import { readTextSync, renameOverSync, type Patience } from '../system/locked-files'

/** Errors that don't end by waiting: the file belongs to another user, or is a folder. */
const lastingCodes: unknown[] = ['EACCES', 'EISDIR']

/**
 * Returns the content of the file. It is empty if the file is missing, or if it was damaged and has been renamed.
 * Throws if the file can neither be read nor renamed: it may hold all saved accounts, so it must not be overwritten.
 */
export function readPreferencesFile(file: string, patience: Patience): Record<string, unknown> {
  try {
    const content: unknown = JSON.parse(readTextSync(file, patience))
    if (isRecord(content)) return content
  } catch (error) {
    const code = errorCodeOf(error)
    if (code === 'ENOENT') return {}
    if (!(error instanceof SyntaxError) && !lastingCodes.includes(code)) throw error
  }
  // The damaged file is kept, because somebody may want to repair it.
  renameOverSync(file, path.join(path.dirname(file), 'preferences.unreadable.json'), patience)
  // The parser's message isn't logged: it quotes the file, and an old file contains tokens that aren't encrypted.
  console.warn('[preferences] 设置文件无法读取，已另存并恢复默认设置')
  return {}
}
