import type { MessageImageUpload } from '@vostrala/api/records/chat'
import { refuse } from '../../http/refusal'
import { drawPng } from '../../pictures/png'
import type { World } from '../../world'

const SIZE_LIMIT = 8 * 1024 * 1024
const TYPES = ['image/png', 'image/jpeg', 'image/webp']

export type Verdict = 'ready' | 'review' | 'rejected' | 'failed'

interface Upload {
  userId: number
  threadId: number
  type: string
  bytes: Buffer
}

/** Reads the size of a PNG or JPEG from its first bytes. Other pictures get a usual size. */
function imageSize(bytes: Buffer): { width: number; height: number } {
  if (bytes.length > 24 && bytes.toString('latin1', 1, 4) === 'PNG') {
    return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
  }
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes[at + 1] ?? 0
    if (marker >= 0xc0 && marker <= 0xc3) {
      return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) }
    }
  }
  return { width: 640, height: 480 }
}

/** The pictures of messages. An upload is `processing` at first. Clients repeat it to ask for the result. */
export function createPictures(world: World) {
  const stored = new Map<string, Upload & { status: Verdict | 'processing' }>()
  const requests = new Map<string, string>()
  /** The results of moderation for the next pictures. All later pictures pass. */
  const verdicts: Verdict[] = []
  const sunset = { type: 'image/png', bytes: drawPng('sunset', 640, 360) }
  stored.set('seed-sunset', { ...sunset, userId: 0, threadId: 0, status: 'ready' })

  return {
    verdicts,
    get: (id: string | null) => stored.get(id ?? ''),

    upload(requestId: string, upload: Upload): MessageImageUpload {
      if (upload.bytes.length > SIZE_LIMIT) refuse(413, 'too_large', '图片不能超过 8 MiB')
      if (!TYPES.includes(upload.type)) refuse(400, 'not_an_image', '只支持静态 PNG、JPEG、WebP')
      const request = `${upload.userId}/${requestId}`
      const id = requests.get(request) ?? `image-${world.nextId()}`
      requests.set(request, id)
      const known = stored.get(id)
      if (!known) stored.set(id, { ...upload, status: 'processing' })
      else if (known.status !== 'ready') known.status = verdicts.shift() ?? 'ready'
      return { id, status: known?.status ?? 'processing' }
    },

    /** Returns the size of a picture. Refuses it unless this user has uploaded it here and it is ready. */
    sizeToSend(id: string | null, userId: number, threadId: number) {
      const picture = stored.get(id ?? '')
      if (picture?.userId !== userId || picture.threadId !== threadId)
        refuse(400, 'image_not_found', '图片不存在')
      if (picture.status !== 'ready') refuse(409, 'image_not_ready', '图片还没有处理完')
      return imageSize(picture.bytes)
    },
  }
}
