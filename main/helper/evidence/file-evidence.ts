/*
 * Reads one path's metadata into a plain record; a failed lookup also becomes a record with a
 * status, so callers needn't catch it.
 */
import { lstat } from 'node:fs/promises'
import { errorCodeOf } from '../../system/error-code'
import { toolEvidence } from './mac-tool'

export type Evidence = { status: string; [field: string]: unknown }

/** Describes what lies at a path. Links are not followed. */
export async function statEvidence(file: string, signal: AbortSignal): Promise<Evidence> {
  if (signal.aborted) return { status: 'cancelled' }
  try {
    const stat = await lstat(file)
    const kind = stat.isSymbolicLink()
      ? 'symlink'
      : stat.isSocket()
        ? 'socket'
        : stat.isFile()
          ? 'file'
          : 'other'
    // The mask drops the file type and keeps the permission, setuid, setgid and sticky bits:
    // 0o100755 becomes 0o755.
    return {
      status: 'present',
      kind,
      uid: stat.uid,
      gid: stat.gid,
      mode: stat.mode & 0o7777,
      size: stat.size,
      modified_at: stat.mtime.toISOString(),
    }
  } catch (error) {
    return errorCodeOf(error) === 'ENOENT'
      ? { status: 'missing' }
      : { ...toolEvidence(error as Error, signal) }
  }
}
