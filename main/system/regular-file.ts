import { constants, type BigIntStats } from 'node:fs'
import { lstat, open, type FileHandle } from 'node:fs/promises'

// Windows has neither `O_NOFOLLOW` nor `O_NONBLOCK`.
const SAFE_OPEN = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

export class UnsafeFileError extends Error {
  constructor(readonly status: 'unsafe_file' | 'file_changed') {
    super(status)
  }
}

/** Whether the opened file is the regular file that `lstat` has found at its path before. */
export const isSameFile = (known: BigIntStats, opened: BigIntStats): boolean =>
  opened.isFile() &&
  known.ino === opened.ino &&
  // Windows may return a longer volume number by path than by handle, so only the last 32 bits are compared.
  BigInt.asUintN(32, known.dev ^ opened.dev) === 0n

/**
 * Opens a file that other programs of the user can change. Refuses links, which could lead to any other file, and
 * pipes, which would block the reader. Either may replace the file between the check and the opening.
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

/** Reads `length` bytes. Returns fewer only if the file ends before that. */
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

/** Returns the whole file as text. Throws, without reading it, if it is larger than `maxBytes`. */
export async function readRegularFile(file: string, maxBytes: number): Promise<string> {
  const { handle, size } = await openRegularFile(file)
  try {
    if (size > maxBytes) throw new UnsafeFileError('unsafe_file')
    return (await readBytes(handle, 0, size)).toString('utf8')
  } finally {
    await handle.close()
  }
}
