import { isUtf8 } from 'node:buffer'

/**
 * Decodes the output of a system tool, which may use the machine's own code page: a game's program may have a Chinese
 * name. The output must have been read as `latin1`, which keeps every byte.
 */
export async function readCodePage(printed: string): Promise<string> {
  const bytes = Buffer.from(printed, 'latin1')
  if (isUtf8(bytes)) return bytes.toString()
  // `iconv-lite` has large tables, which most machines never need, so it is only loaded here.
  const { default: iconv } = await import('iconv-lite')
  return iconv.decode(bytes, 'cp936')
}
