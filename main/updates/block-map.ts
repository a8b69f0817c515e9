import { open, type FileHandle } from 'node:fs/promises'
import { blake2b } from '@noble/hashes/blake2.js'
import { isRecord } from '../ipc/read'

/** Describes an installer as a list of blocks. Of the next installer, only the blocks that differ are downloaded. */
interface BlockMap {
  version: string
  files: [{ name: string; offset: number; sizes: number[]; checksums: string[] }]
}

const BUFFER_BYTES = 65_536
const DIGEST_BYTES = 18

function readBlocks(map: unknown, version: string, length: number): BlockMap['files'][0] | null {
  if (!isRecord(map) || map.version !== version || !Array.isArray(map.files) || map.files.length !== 1)
    return null
  const [file] = map.files as [unknown]
  if (!isRecord(file) || file.name !== 'file' || file.offset !== 0) return null
  const { sizes, checksums } = file
  if (!Array.isArray(sizes) || !Array.isArray(checksums) || sizes.length !== checksums.length) return null
  let left = length
  for (const size of sizes) {
    if (!Number.isSafeInteger(size) || size <= 0 || size > left) return null
    left -= size
  }
  return left === 0 ? (file as unknown as BlockMap['files'][0]) : null
}

async function matches(file: FileHandle, map: unknown, version: string, length: number): Promise<boolean> {
  const blocks = readBlocks(map, version, length)
  if (!blocks) return false
  const buffer = Buffer.allocUnsafe(BUFFER_BYTES)
  let position = 0
  for (const [index, size] of blocks.sizes.entries()) {
    const hash = blake2b.create({ dkLen: DIGEST_BYTES })
    for (let left = size; left > 0;) {
      const { bytesRead } = await file.read(buffer, 0, Math.min(left, buffer.length), position)
      if (bytesRead === 0) return false
      hash.update(buffer.subarray(0, bytesRead))
      position += bytesRead
      left -= bytesRead
    }
    if (Buffer.from(hash.digest()).toString('base64') !== blocks.checksums[index]) return false
  }
  return true
}

/**
 * Returns the block map that matches the installer kept from the last update: `held`, else the fetched one. With a
 * wrong map, an update would download everything in parts and then fail its checksum.
 */
export async function findMatchingNsisBlockMap(
  installer: string,
  version: string,
  held: unknown,
  fetchAnother: () => Promise<unknown>,
): Promise<BlockMap> {
  const file = await open(installer, 'r')
  try {
    const { size } = await file.stat().then((stat) => (stat.isFile() ? stat : { size: 0 }))
    if (size === 0) throw new Error('The cached NSIS installer is not a regular nonempty file')
    if (await matches(file, held, version, size)) return held as BlockMap
    const other = await fetchAnother()
    if (await matches(file, other, version, size)) return other as BlockMap
    throw new Error('The cached NSIS installer does not match the old blockmap')
  } finally {
    await file.close()
  }
}
