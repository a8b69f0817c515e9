import { constants, type BigIntStats } from 'node:fs'
import { lstat, open, type FileHandle } from 'node:fs/promises'

// Windows has neither of these two flags.
const SAFE_OPEN = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

export class UnsafeFileError extends Error {
  constructor(readonly status: 'unsafe_file' | 'file_changed') {
    super(status)
  }
}

/** Whether what was opened is the file that a look at its path has found before. */
export const isSameFile = (known: BigIntStats, opened: BigIntStats): boolean =>
  opened.isFile() &&
  known.ino === opened.ino &&
  // Windows may tell more digits of a volume's number by path than by handle.
  BigInt.asUintN(32, known.dev ^ opened.dev) === 0n

/**
 * For files that other programs of the user can reach: a link would lead to a file that was never meant, a pipe would
 * keep the reader waiting, and either may take the file's place between the look at it and the opening.
 */
export async function openRegularFile(file: string): Promise<{ handle: FileHandle; size: number }> {
  const known = await lstat(file, { bigint: true })
  if (!known.isFile()) throw new UnsafeFileError('unsafe_file')
  const handle = await open(file, SAFE_OPEN)
  try {
    const opened = await handle.stat({ bigint: true })
    if (!isSameFile(known, opened)) throw new UnsafeFileError('file_changed')
    return { handle, size: Number(opened.size) }
  } catch (error) {
    await handle.close()
    throw error
  }
}

/** Fewer bytes come back only where the file ends. */
export async function readBytes(handle: FileHandle, position: number, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  let filled = 0
  while (filled < length) {
    const { bytesRead } = await handle.read(bytes, filled, length - filled, position + filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return bytes.subarray(0, filled)
}

/** The whole file; one that is larger than `maxBytes` is refused unread. */
export async function readRegularFile(file: string, maxBytes: number): Promise<string> {
  const { handle, size } = await openRegularFile(file)
  try {
    if (size > maxBytes) throw new UnsafeFileError('unsafe_file')
    return (await readBytes(handle, 0, size)).toString('utf8')
  } finally {
    await handle.close()
  }
}
