import path from 'node:path'
import { isRecord } from '../ipc/read'
import { errorCodeOf } from '../system/error-code'
import { readTextSync, renameOverSync, type Patience } from '../system/locked-files'

/** Waiting mends neither a file of another user nor a folder of this name. */
const lastingCodes: unknown[] = ['EACCES', 'EISDIR']

/**
 * What the file holds; nothing where it is missing, or was damaged and has been set aside. Throws while it can neither
 * be read nor set aside: it may hold every saved account, and must not be written over.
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
  // Somebody may still want to repair it.
  renameOverSync(file, path.join(path.dirname(file), 'preferences.unreadable.json'), patience)
  // Without the parser's words: they quote the file, and an old one holds tokens in the open.
  console.warn('[preferences] 设置文件无法读取，已另存并恢复默认设置')
  return {}
}
