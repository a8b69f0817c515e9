import { Reply } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import { drawPng } from '../../pictures/png'
import type { World } from '../../world'
import type { User } from '../../world/people'
import type { Chat, Outgoing } from './service'
import { participants, readableThread, readerOf, threadFor } from './threads'

/** A message as clients hand it over, by HTTP or by the socket. */
export function readOutgoing(body: Record<string, unknown>): Outgoing {
  const { kind, body: text, payload, image_id, mentions, client_msg_id } = body
  return {
    kind: typeof kind === 'string' && kind ? kind : 'text',
    body: typeof text === 'string' ? text : '',
    payload: typeof payload === 'object' && payload ? (payload as Record<string, unknown>) : {},
    image_id: typeof image_id === 'string' && image_id ? image_id : null,
    mentions: Array.isArray(mentions) ? mentions.filter((id) => typeof id === 'number') : [],
    client_msg_id: typeof client_msg_id === 'string' ? client_msg_id : '',
  }
}

/** PNG and JPEG tell their size in their first bytes; other pictures get a usual one. */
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

export function chatRoutes(world: World, api: Routes, chat: Chat) {
  const uploads = new Map<string, string>()
  chat.images.set('seed-sunset', {
    width: 640,
    height: 360,
    type: 'image/png',
    bytes: drawPng('sunset', 640, 360),
  })

  api.signedIn('GET /conversations', (call, user) => {
    const only = call.query.get('conversation_id')
    return chat.list(user, call.query.get('since') ?? '', only === null ? null : Number(only))
  })

  api.signedIn('GET /conversations/{id}/messages', (call, user) =>
    chat.history(user, call.id(), {
      after: Number(call.query.get('after_seq')),
      before: Number(call.query.get('before_seq')),
      limit: Number(call.query.get('limit')),
    }),
  )

  api.signedIn('POST /conversations/{id}/messages', (call, user) =>
    chat.send(user, call.id(), readOutgoing(call.body)),
  )
  api.signedIn('POST /conversations/{id}/read', (call, user) =>
    chat.read(user, call.id(), call.number('seq') ?? 0),
  )
  api.signedIn('POST /conversations/{id}/typing', (call, user) => chat.typing(user, call.id()))
  api.signedIn('POST /messages/{id}/revoke', (call, user) => chat.revoke(user, call.id()))
  api.signedIn('POST /messages/{id}/report', () => ({}))

  api.signedIn('PATCH /conversations/{id}', (call, user) => {
    const thread = readableThread(world, call.id(), user.id)
    const reader = readerOf(thread, user.id)
    if ('muted' in call.body) reader.muted = call.flag('muted')
    if ('pinned' in call.body) reader.pinned = call.flag('pinned')
    chat.touch(thread)
    const { muted, pinned } = reader
    world.hub.push(user.id, { type: 'push.conv.settings', conversation_id: thread.id, muted, pinned })
    return { muted, pinned }
  })

  api.signedIn('DELETE /me/conversations/{id}', (call, user) => {
    const thread = readableThread(world, call.id(), user.id)
    readerOf(thread, user.id).left = true
    world.hub.push(user.id, { type: 'push.conv.left', conversation_id: thread.id })
  })

  const opened = (user: User, thread: ReturnType<typeof threadFor>) => {
    readerOf(thread, user.id).left = false
    const row = chat.view(thread, user)
    return { ...row, conversation_summary: row }
  }

  api.signedIn('POST /conversations/direct', (call, user) =>
    opened(user, chat.directThread(user, call.number('user_id') ?? 0)),
  )

  api.signedIn('POST /conversations/room/{roomID}', (call, user) => {
    const thread = chat.roomThread(call.id('roomID'))
    if (!participants(world, thread).includes(user.id)) refuse(403, 'not_in_room', '你不在这间房里')
    return opened(user, thread)
  })

  api.signedIn('POST /conversations/club/{clubID}', (call, user) => {
    const club = world.club(call.id('clubID')) ?? refuse(404, 'club_not_found', '俱乐部不存在')
    const thread = threadFor(world, 'club', { club_id: club.id })
    // Whoever hasn't joined the club looks into the channel without getting it into the list.
    const temporary = !participants(world, thread).includes(user.id)
    return { ...opened(user, thread), temporary }
  })

  api.signedIn('POST /conversations/{id}/images', async (call, user) => {
    readableThread(world, call.id(), user.id)
    const form = await call.form()
    const file = form.get('file')
    if (!(file instanceof Blob) || !file.size) refuse(400, 'not_an_image', '请选择图片')
    // The same request id is the same picture, however often a client repeats the upload.
    const request = `${user.id}/${String(form.get('upload_request_id'))}`
    const id = uploads.get(request) ?? `image-${world.nextId()}`
    uploads.set(request, id)
    const bytes = Buffer.from(await file.arrayBuffer())
    const picture = { ...imageSize(bytes), type: file.type || 'image/png', bytes }
    chat.images.set(id, picture)
    const { width, height } = picture
    return { status: 'ready', id, image_id: id, width, height }
  })

  api.signedIn('GET /messages/{id}/image', (call, user) => {
    const thread = [...world.threads.values()].find((entry) =>
      entry.messages.some((message) => message.id === call.id()),
    )
    const message = thread?.messages.find((entry) => entry.id === call.id())
    const picture = chat.images.get(message?.image_id ?? '')
    if (!thread || !picture || message?.revoked_at) refuse(404, 'image_not_found', '图片不存在')
    readableThread(world, thread.id, user.id)
    return new Reply(200, { 'Content-Type': picture.type }, picture.bytes)
  })
}
