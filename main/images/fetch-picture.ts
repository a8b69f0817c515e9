import { refuse } from '../ipc/registry'

const MIB = 1024 * 1024

interface Limits {
  bytes: number
  milliseconds: number
}

interface Picture {
  type: string
  bytes: Buffer
}

/** Reads a reply's body. Returns null as soon as it exceeds the limit, even if the server has announced less. */
async function readAtMost(response: Response, limit: number): Promise<Buffer | null> {
  if (Number(response.headers.get('content-length')) > limit) return null
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength
    if (size > limit) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Downloads a picture. Throws with a sentence for the user if that fails. */
export async function fetchPicture(
  fetch: (signal: AbortSignal) => Promise<Response>,
  limits: Limits,
): Promise<Picture> {
  const request = new AbortController()
  const timer = setTimeout(() => request.abort(), limits.milliseconds)
  const fail = () =>
    refuse(request.signal.aborted ? '读取图片超时，请重试' : '读取图片失败，请检查网络后重试')
  try {
    const response = await fetch(request.signal).catch(fail)
    if (!response.ok) refuse(`读取图片失败（HTTP ${response.status}）`)
    const type = (response.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase()
    if (!type.startsWith('image/')) refuse('图片地址未返回图片')
    const bytes = await readAtMost(response, limits.bytes).catch(fail)
    if (!bytes) return refuse(`图片不能超过 ${limits.bytes / MIB} MB`)
    if (bytes.length === 0) refuse('图片内容为空')
    return { type, bytes }
  } finally {
    clearTimeout(timer)
    // Closes the connection if the reply wasn't read to its end.
    request.abort()
  }
}
