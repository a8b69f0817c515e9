import { isUtf8 } from 'node:buffer'

/**
 * What a tool of the system has printed in the machine's own code page, and was read as `latin1`, which keeps every
 * byte. A game's program may have a Chinese name.
 */
export async function readCodePage(printed: string): Promise<string> {
  const bytes = Buffer.from(printed, 'latin1')
  if (isUtf8(bytes)) return bytes.toString()
  // Its tables are large, and most machines never need them.
  const { default: iconv } = await import('iconv-lite')
  return iconv.decode(bytes, 'cp936')
}
