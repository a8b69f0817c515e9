/*
 * Turns HTTP requests of signed-in users into operations on conversations and messages. Handlers
 * coerce the parameters and hand them to `chat`, or fetch a thread through the helpers in
 * `threads`, which refuse users without access. Settings of one user live in the reader state that
 * the thread keeps for them, so changes to these are pushed to that user alone.
 */
import { Reply } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { Chat, Outgoing } from './service'
import { messageById, participants, readableThread, readerOf, threadFor, writableThread } from './threads'

/** Reads a message that a client sends by HTTP or through the socket. */
export function readOutgoing(body: Record<string, unknown>): Outgoing {
  // Fields of a wrong type become neutral defaults here, and refusals are left to the chat's
  // `send`. For example, `{ kind: 5, mentions: ['7', 7] }` gives the kind `text` and the mentions
  // `[7]`.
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

export function chatRoutes(world: World, api: Routes, chat: Chat) {
  api.signedIn('GET /conversations', (call, user) => {
    // Without the parameter there is no filter. A value that isn't a number becomes NaN, which
    // equals no id, so no rows come back.
    const only = call.query.get('conversation_id')
    return chat.list(user, call.query.get('since') ?? '', only === null ? null : Number(only))
  })

  api.signedIn('GET /conversations/{id}/messages', (call, user) => {
    // A missing bound must stay undefined, because `history` picks the end of the page by it:
    // `after_seq=0` gives the oldest messages, no `after_seq` the newest.
    const bound = (name: string) => (call.query.has(name) ? Number(call.query.get(name)) : undefined)
    return chat.history(user, call.id(), {
      after: bound('after_seq'),
      before: bound('before_seq'),
      limit: bound('limit'),
    })
  })

  api.signedIn('POST /conversations/{id}/messages', (call, user) =>
    chat.send(user, call.id(), readOutgoing(call.body)),
  )
  // A missing `seq` counts as 0, which moves nothing, because the read mark never goes back.
  api.signedIn('POST /conversations/{id}/read', (call, user) =>
    chat.read(user, call.id(), call.number('seq') ?? 0),
  )
  api.signedIn('POST /conversations/{id}/typing', (call, user) => chat.typing(user, call.id()))
  api.signedIn('POST /messages/{id}/revoke', (call, user) => chat.revoke(user, call.id()))
  api.signedIn('POST /messages/{id}/report', (call, user) => {
    // Called for its refusals: the message must exist and the user must be able to read its
    // conversation.
    messageById(world, call.id(), user.id)
    return call.text('reason') ? {} : refuse(400, 'invalid_argument', '请选择举报原因')
  })

  api.signedIn('PATCH /conversations/{id}', (call, user) => {
    const thread = readableThread(world, call.id(), user.id)
    const reader = readerOf(thread, user.id)
    // A setting that is missing from the body keeps its value, so clients can change one without
    // knowing the other.
    if ('muted' in call.body) reader.muted = call.flag('muted')
    if ('pinned' in call.body) reader.pinned = call.flag('pinned')
    chat.touch(thread)
    const { muted, pinned } = reader
    world.hub.push(user.id, { type: 'push.conv.settings', conversation_id: thread.id, muted, pinned })
    return { muted, pinned }
  })

  api.signedIn('DELETE /me/conversations/{id}', (call, user) => {
    const thread = readableThread(world, call.id(), user.id)
    // Hides the conversation until somebody posts in it or the user opens it again. `list` skips
    // hidden conversations, so the push is what tells the user's clients.
    readerOf(thread, user.id).left = true
    world.hub.push(user.id, { type: 'push.conv.left', conversation_id: thread.id })
  })

  api.signedIn('POST /conversations/direct', (call, user) =>
    chat.open(chat.directThread(user, call.number('user_id') ?? 0), user),
  )

  api.signedIn('POST /conversations/room/{roomID}', (call, user) => {
    const thread = chat.roomThread(call.id('roomID'))
    // A closed room has no participants, so its chat can't be opened here.
    if (!participants(world, thread).includes(user.id)) refuse(403, 'not_in_room', '你不在这间房里')
    return chat.open(thread, user)
  })

  api.signedIn('POST /conversations/club/{clubID}', (call, user) => {
    const club = world.club(call.id('clubID')) ?? refuse(404, 'club_not_found', '俱乐部不存在')
    const thread = threadFor(world, 'club', { club_id: club.id })
    // Users who aren't in the club can look into its channel, but don't get it into their list.
    const temporary = !participants(world, thread).includes(user.id)
    return { ...chat.open(thread, user), temporary }
  })

  api.signedIn('POST /conversations/{id}/images', async (call, user) => {
    // Checks access before the form is read, so refused users cost no upload.
    writableThread(world, call.id(), user.id)
    const form = await call.form()
    const file = form.get('file')
    const requestId = form.get('upload_request_id')
    if (!(file instanceof Blob) || !file.size) refuse(400, 'not_an_image', '请选择图片')
    if (typeof requestId !== 'string' || !requestId) refuse(400, 'invalid_argument', '缺少上传编号')
    const bytes = Buffer.from(await file.arrayBuffer())
    // The user and the conversation are kept with the picture, because `sizeToSend` compares both
    // when the message is sent.
    return chat.pictures.upload(requestId, { userId: user.id, threadId: call.id(), type: file.type, bytes })
  })

  api.signedIn('GET /messages/{id}/image', (call, user) => {
    if (!['thumbnail', 'display'].includes(call.query.get('variant') ?? ''))
      refuse(400, 'invalid_argument', '不支持这种图片规格')
    // Revoking leaves `image_id` on the message, so `revoked_at` has to be checked before the
    // bytes go out.
    const { message } = messageById(world, call.id(), user.id)
    const picture = chat.pictures.get(message.image_id)
    if (!picture || message.revoked_at) refuse(404, 'image_not_found', '图片不存在')
    return new Reply(200, { 'Content-Type': picture.type }, picture.bytes)
  })
}
