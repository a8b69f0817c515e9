import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import { errorCodeOf } from '../../../system/error-code'

const MAX_BYTES = 536_870_912
const CHUNK_BYTES = 262_144

/** A file that was installed with the client, as it is on this machine now. */
export interface ComponentArtifact {
  name: string
  host: 'local'
  status: 'present' | 'unavailable'
  observed_at: string
  read_status:
    | 'present'
    | 'not_regular_file'
    | 'too_large'
    | 'missing'
    | 'permission_denied'
    | 'cancelled'
    | 'read_failed'
  phase?: 'open' | 'stat' | 'read'
  size?: number
  sha256?: string
  error_code?: string
}

/** Opens a file. The shell treats its application archive as a folder, unless `noAsar` is set during the call. */
function openPlainFile(file: string) {
  const shell = process as { noAsar?: boolean }
  const before = shell.noAsar
  shell.noAsar = true
  try {
    // Without `O_NONBLOCK`, a pipe in the file's place would block the report.
    return open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  } finally {
    shell.noAsar = before
  }
}

function readStatusOf(code: string | number | undefined, signal: AbortSignal) {
  if (signal.aborted) return 'cancelled'
  if (code === 'ENOENT') return 'missing'
  return code === 'EACCES' || code === 'EPERM' ? 'permission_denied' : 'read_failed'
}

async function hashFile(handle: FileHandle, signal: AbortSignal) {
  const hash = createHash('sha256')
  const chunk = Buffer.alloc(CHUNK_BYTES)
  for (let size = 0; ;) {
    signal.throwIfAborted()
    const { bytesRead } = await handle.read(chunk, 0, CHUNK_BYTES, size)
    if (bytesRead === 0) return { size, sha256: hash.digest('hex') }
    size += bytesRead
    if (size > MAX_BYTES) throw new Error('the file grows while it is read')
    hash.update(chunk.subarray(0, bytesRead))
  }
}

/** Returns the size and the hash of a file, which is read in pieces to save memory. Never rejects. */
export async function hashArtifact(
  file: string,
  name: string,
  signal: AbortSignal,
): Promise<ComponentArtifact> {
  const observedAt = new Date().toISOString()
  const record = { name, host: 'local', status: 'unavailable', observed_at: observedAt } as const
  let phase: ComponentArtifact['phase'] = 'open'
  let handle: FileHandle | undefined
  try {
    signal.throwIfAborted()
    handle = await openPlainFile(file)
    phase = 'stat'
    const stat = await handle.stat()
    if (!stat.isFile()) return { ...record, read_status: 'not_regular_file', phase }
    if (stat.size > MAX_BYTES) return { ...record, read_status: 'too_large', phase }
    phase = 'read'
    return { ...record, ...(await hashFile(handle, signal)), status: 'present', read_status: 'present' }
  } catch (error) {
    const code = errorCodeOf(error)
    return {
      ...record,
      read_status: readStatusOf(code, signal),
      phase,
      ...(typeof code === 'string' && { error_code: code }),
    }
  } finally {
    await handle?.close().catch(() => {})
  }
}
